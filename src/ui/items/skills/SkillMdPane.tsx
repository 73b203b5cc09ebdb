import { Eye, FileText } from 'lucide-react'
import { SkillMdFileText } from '../../editors/SkillMdFileText.tsx'
import { Segments } from '../../foundation/controls/Segments.tsx'
import { useRestedText } from '../../foundation/useRestedText.ts'
import { MarkdownDocumentView } from '../../markdown/MarkdownDocumentView.tsx'

export type SkillMdView = 'preview' | 'file'

const SKILL_VIEW_OPTIONS = [
  { value: 'preview', label: 'Preview', icon: <Eye aria-hidden /> },
  { value: 'file', label: 'File', icon: <FileText aria-hidden /> },
] as const

interface SkillMdViewToggleProps {
  value: SkillMdView
  onChange: (view: SkillMdView) => void
}

export function SkillMdViewToggle(props: SkillMdViewToggleProps) {
  return <Segments label="SKILL.md view" segments={SKILL_VIEW_OPTIONS} {...props} />
}

interface SkillMdPaneProps {
  /** The finished SKILL.md. */
  text: string
  view: SkillMdView
  /** Stands in the preview of a Skill that has nothing in it yet. */
  emptyMessage: string
}

/** Takes the height that there is. */
export function SkillMdPane({ text: typed, view, emptyMessage }: SkillMdPaneProps) {
  // Redrawn with each letter, it would make each a step of its own to undo.
  const text = useRestedText(typed, 0)
  if (view === 'file') return <SkillMdFileText text={text} className="min-h-0 flex-1" />
  return (
    <div className="min-h-0 flex-1 overflow-y-auto rounded-card border bg-chrome px-4 py-3.5">
      {isEmpty(text) ? (
        <p className="text-text-3">{emptyMessage}</p>
      ) : (
        <MarkdownDocumentView text={text} />
      )}
    </div>
  )
}

/** It may hold an empty front matter. */
function isEmpty(text: string): boolean {
  return text.replace(/^---\n---(?:\n|$)/, '').trim() === ''
}
