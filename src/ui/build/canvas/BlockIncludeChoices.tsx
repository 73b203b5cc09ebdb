import type { BlockIncludes } from '../composition/build.ts'
import { CardChoice } from './CardChoice.tsx'

interface BlockIncludeChoicesProps {
  includes: BlockIncludes
  /** In a Skill, a block has a heading at most. */
  isSkill: boolean
  onChange: (includes: Partial<BlockIncludes>) => void
}

/** What the prompt shows above the text of a block. */
export function BlockIncludeChoices({ includes, isSkill, onChange }: BlockIncludeChoicesProps) {
  return (
    <>
      <CardChoice
        label={isSkill ? 'Heading' : 'Include Name'}
        hint={isSkill ? "Adds this block's name as a heading above it." : undefined}
        checked={includes.includeName}
        onChange={(includeName) => onChange({ includeName })}
      />
      {!isSkill && (
        <CardChoice
          label="Include Type"
          checked={includes.includeType}
          onChange={(includeType) => onChange({ includeType })}
        />
      )}
    </>
  )
}
