import { memo, useState } from 'react'
import { useFeature } from '../../foundation/state/useSettings.tsx'
import { counterMessages } from '../../items/skills/messages.ts'
import { SkillCounters } from '../../items/skills/SkillCounters.tsx'
import {
  SkillMdPane,
  type SkillMdView,
  SkillMdViewToggle,
} from '../../items/skills/SkillMdPane.tsx'
import { UnresolvedVariablesNotice } from '../../items/text/UnresolvedVariablesNotice.tsx'
import type { BuiltSkill } from '../useBuiltSkill.ts'

interface SkillPreviewProps {
  skillMd: BuiltSkill
  libraryId: string
}

/** The SKILL.md that the Skill makes. */
export const SkillPreview = memo(({ skillMd, libraryId }: SkillPreviewProps) => {
  const [view, setView] = useState<SkillMdView>('preview')
  const hasVariables = useFeature('variables')
  const { text, characters, lines, messages, unresolved } = skillMd
  return (
    <>
      <div>
        <SkillMdViewToggle value={view} onChange={setView} />
      </div>
      <div className="flex min-h-40 flex-1 flex-col">
        <SkillMdPane
          text={text}
          view={view}
          emptyMessage="The finished SKILL.md will appear here as you fill in the Skill and add blocks."
        />
      </div>
      <SkillCounters
        characters={characters}
        lines={lines}
        messages={counterMessages(messages.general, hasVariables)}
      />
      {hasVariables && <UnresolvedVariablesNotice names={unresolved} libraryId={libraryId} />}
    </>
  )
})
