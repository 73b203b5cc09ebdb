import { type ComponentProps, useRef } from 'react'
import { AssistArea } from '../assist/rewrite/AssistArea.tsx'
import { AssistButton } from '../assist/rewrite/AssistButton.tsx'
import { SuggestionCard } from '../assist/rewrite/SuggestionCard.tsx'
import { type RewriteTarget, useRewrite } from '../assist/rewrite/useRewrite.ts'
import { MarkdownDocEditor } from '../editors/MarkdownDocEditor.tsx'
import type { TextEditorHandle } from '../editors/MarkdownRichEditor.tsx'

interface AssistedDocEditorProps
  extends Omit<ComponentProps<typeof MarkdownDocEditor>, 'ref' | 'tools'> {
  /** What AI assist should know of the text. */
  assist: Pick<RewriteTarget, 'itemId' | 'name' | 'onAccept'>
}

/** The editor of a document or Skill, which AI may improve; a suggestion stands below it. */
export function AssistedDocEditor({ assist, ...props }: AssistedDocEditorProps) {
  const editor = useRef<TextEditorHandle>(null)
  const isSkill = props.variant === 'skill'
  // A Skill's text has headings and code too, which no prompt keeps.
  const target: RewriteTarget = { ...assist, target: 'markdownDoc', isSkill }
  const rewrite = useRewrite({ text: props.text, editor, target })
  return (
    <>
      <AssistArea
        rewrite={rewrite}
        className={isSkill ? 'contents' : 'flex min-h-60 flex-1 flex-col'}
      >
        <MarkdownDocEditor ref={editor} tools={<AssistButton rewrite={rewrite} />} {...props} />
      </AssistArea>
      <SuggestionCard rewrite={rewrite} text={props.text} asDocument />
    </>
  )
}
