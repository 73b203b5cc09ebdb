import { type ComponentProps, type RefObject, useEffect, useRef } from 'react'
import { AssistArea } from '../../assist/rewrite/AssistArea.tsx'
import { AssistButton } from '../../assist/rewrite/AssistButton.tsx'
import { SuggestionCard } from '../../assist/rewrite/SuggestionCard.tsx'
import { type RewriteTarget, useRewrite } from '../../assist/rewrite/useRewrite.ts'
import { MarkdownRichEditor, type RichTextHandle } from '../../editors/MarkdownRichEditor.tsx'

interface AssistedTextProps
  extends Omit<ComponentProps<typeof MarkdownRichEditor>, 'ref' | 'tools'> {
  ref?: RefObject<RichTextHandle | null>
  /** What AI assist should know of the text. */
  assist: RewriteTarget
  /** The person hasn't touched the text: the editor shows what others make of it meanwhile. */
  followsText?: boolean
  /** Of the element around the editor. */
  className?: string
}

/** The editor of a block's or prompt's text, which AI may improve; a suggestion stands below it. */
export function AssistedText({
  ref,
  assist,
  followsText = false,
  className,
  onChange,
  ...props
}: AssistedTextProps) {
  const ownRef = useRef<RichTextHandle>(null)
  const editor = ref ?? ownRef
  const text = props.value
  const rewrite = useRewrite({ text, editor, target: assist })
  /** What the editor holds. A change that is undone is none of others. */
  const ownText = useRef(text)
  useEffect(() => {
    if (!followsText || text === ownText.current) return
    ownText.current = text
    editor.current?.showText(text)
  }, [followsText, text, editor])
  function write(text: string) {
    ownText.current = text
    onChange(text)
  }

  return (
    <>
      <AssistArea rewrite={rewrite} {...(className && { className })}>
        <MarkdownRichEditor
          ref={editor}
          tools={<AssistButton rewrite={rewrite} />}
          onChange={write}
          {...props}
        />
      </AssistArea>
      <SuggestionCard rewrite={rewrite} text={text} isOthersText={followsText} />
    </>
  )
}
