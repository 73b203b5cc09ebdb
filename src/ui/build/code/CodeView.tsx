import { Pencil, TriangleAlert } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { type BlocksCodeEntry, parseBlocksCode } from '../../../shared/text/blocksCode.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { CopyLabel } from '../../foundation/controls/CopyLabel.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { Textarea } from '../../foundation/controls/Textarea.tsx'
import { variableBox } from '../../foundation/controls/variableBraces.ts'
import { useCopied } from '../../foundation/useCopied.ts'
import { useRequest } from '../../foundation/useRequest.ts'
import { formatCode } from '../saving/blocksCode.ts'
import { CodeHelpDialog } from './CodeHelpDialog.tsx'

interface CodeViewProps {
  /** The cards as code. */
  shown: string
  /** Null: none is typed. */
  typed: string | null
  /** Some blocks of the prompt aren't read yet: typed code would lose them. */
  canEdit: boolean
  onStartEdit: () => void
  onChange: (code: string) => void
  /** Whose embedded blocks the code may change. */
  ownerPromptId: string | null
}

/** The composition as code, to read and to write. */
export function CodeView({ shown, typed, canEdit, onStartEdit, ...editing }: CodeViewProps) {
  const { copied, copyText } = useCopied()
  /** Somebody else gets it, so it has the words that are stored now. */
  const copy = async () => copyText(await withStoredBlocks(shown, editing.ownerPromptId))
  if (typed !== null) return <CodeEditor code={typed} {...editing} />
  return (
    <>
      <div className="flex justify-end gap-2">
        <Button variant="outline" size="row" onClick={copy}>
          <CopyLabel copied={copied}>Copy</CopyLabel>
        </Button>
        <Button variant="outline" size="row" disabled={!canEdit} onClick={onStartEdit}>
          <Pencil aria-hidden />
          Edit
        </Button>
      </div>
      <pre
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
        className="min-h-40 flex-1 overflow-auto rounded-card border bg-surface px-3.5 py-3 font-mono text-small select-text"
      >
        {shown}
      </pre>
    </>
  )
}

interface CodeEditorProps extends Pick<CodeViewProps, 'onChange' | 'ownerPromptId'> {
  code: string
}

function CodeEditor({ code, onChange, ownerPromptId }: CodeEditorProps) {
  const [showsHelp, setShowsHelp] = useState(false)
  const [fault, setFault] = useState('')
  const { run, running, problem } = useRequest('The blocks couldn’t be read. Try again.')
  const latest = useRef(code)
  useEffect(() => {
    latest.current = code
  })

  function format() {
    const parsed = parseBlocksCode(code)
    setFault(parsed.ok ? '' : parsed.message)
    if (!parsed.ok) return
    run(async () => {
      const formatted = await formatWithBlocks(parsed.entries, ownerPromptId)
      // What was typed meanwhile stays.
      if (latest.current === code) onChange(formatted)
    })
  }

  return (
    <>
      <button
        type="button"
        onClick={() => setShowsHelp(true)}
        className="flex items-center gap-2 rounded-card bg-ember-tint px-2.5 py-2 text-left text-small"
      >
        <TriangleAlert aria-hidden className="text-ember" />
        Warning: this is an advanced feature. Click to learn more.
      </button>
      <div className="flex items-center justify-between">
        <h3 className="font-mono text-small">blocks/v1</h3>
        <Button variant="outline" size="row" busy={running} onClick={format}>
          Format
        </Button>
      </div>
      <FieldError>{fault || problem}</FieldError>
      <Textarea
        autoFocus
        {...variableBox}
        aria-label="Canvas code"
        spellCheck={false}
        value={code}
        onChange={(event) => onChange(event.target.value)}
        className="min-h-40 flex-1 resize-none font-mono text-small focus:shadow-none"
      />
      <CodeHelpDialog open={showsHelp} onClose={() => setShowsHelp(false)} />
    </>
  )
}

async function formatWithBlocks(entries: readonly BlocksCodeEntry[], ownerPromptId: string | null) {
  const ids = entries.flatMap((entry) => (entry.kind === 'reference' ? entry.id : []))
  const found = await apiClient.blocks.getSome([...new Set(ids)])
  return formatCode(entries, new Map(found.map((block) => [block.id, block])), ownerPromptId)
}

async function withStoredBlocks(code: string, ownerPromptId: string | null): Promise<string> {
  const parsed = parseBlocksCode(code)
  if (!parsed.ok) return code
  return formatWithBlocks(parsed.entries, ownerPromptId).catch(() => code)
}
