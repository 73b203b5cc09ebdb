import { type ComponentProps, useCallback } from 'react'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenGuard } from '../foundation/state/useScreen.ts'
import {
  ExpectedOutputSection,
  HeldExpectedOutputSection,
} from '../items/expectedOutputs/ExpectedOutputSection.tsx'
import { PromptProperties } from '../items/form/PromptProperties.tsx'
import type { SkillFileDraft } from '../items/skills/files.ts'
import { SkillActionButtons } from '../items/skills/SkillActionButtons.tsx'
import { SkillFilesSection } from '../items/skills/SkillFilesSection.tsx'
import { useLinkableDocuments } from '../items/skills/useLinkableDocuments.ts'
import { useSkillActions } from '../items/skills/useSkillActions.tsx'
import { categoryOf } from './composition/build.ts'
import { setTags } from './composition/changes.ts'
import { PromptPreview } from './preview/PromptPreview.tsx'
import { SetPreview } from './preview/SetPreview.tsx'
import { SkillPreview } from './preview/SkillPreview.tsx'
import type { Steps } from './steps/useSteps.ts'
import type { BuildData } from './useBuild.ts'
import type { BuiltSkill } from './useBuiltSkill.ts'

interface SidePaneProps
  extends Pick<
    BuildData,
    'build' | 'change' | 'blocks' | 'libraryId' | 'newPlace' | 'savedFiles' | 'held'
  > {
  steps: Steps
  /** Null unless a Skill is built. */
  skillMd: BuiltSkill | null
  hasChanged: boolean
}

/** What the composition becomes, and what else is known of the item. */
export function SidePane(props: SidePaneProps) {
  const { build, change, blocks, libraryId, newPlace, steps, skillMd, held } = props
  const { activePrompt, buildKind, composition } = build
  const { config } = useAppData()

  const changeProperties = useCallback<ComponentProps<typeof PromptProperties>['onChange']>(
    ({ tags, category, description, maxCharCount }) => {
      if (tags) change(setTags(tags))
      else {
        change((held) => ({
          ...held,
          ...(category !== undefined && { categoryPicked: category }),
          ...(description !== undefined && { description }),
          ...(maxCharCount !== undefined && { maxCharCount }),
        }))
      }
    },
    [change],
  )
  const properties = (
    <PromptProperties
      kind={buildKind}
      category={categoryOf(build, config.promptTypes)}
      tags={composition.state.tags}
      {...(!activePrompt && newPlace)}
      {...(buildKind !== 'skill' && { description: build.description })}
      {...(buildKind !== 'set' && { maxCharCount: build.maxCharCount })}
      onChange={changeProperties}
    />
  )

  function preview() {
    if (skillMd) return <SkillPreview skillMd={skillMd} libraryId={libraryId} />
    if (buildKind === 'set') {
      return (
        <SetPreview
          entries={composition.state.entries}
          steps={steps.steps}
          areRead={steps.areRead}
          libraryId={libraryId}
        />
      )
    }
    return <PromptPreview build={build} blocks={blocks} libraryId={libraryId} />
  }

  return (
    <div className="flex h-full flex-col">
      <div className="flex min-h-0 flex-1 flex-col gap-2 scrolls-4 py-3">{preview()}</div>
      {skillMd && <StoredSkillActions {...props} />}
      {activePrompt ? (
        <ExpectedOutputSection entityType="prompt" item={activePrompt} />
      ) : (
        <HeldExpectedOutputSection held={held} />
      )}
      {skillMd ? (
        <div className="max-h-[30%] shrink-0 overflow-y-auto">
          {/* Together they scroll, not each by itself. */}
          <div>
            {properties}
            <SkillFiles {...props} skillMd={skillMd} />
          </div>
        </div>
      ) : (
        properties
      )}
    </div>
  )
}

function StoredSkillActions({ build, hasChanged }: SidePaneProps) {
  const { activePrompt, skill } = build
  const { copy, download, dialogs, ...state } = useSkillActions(activePrompt?.id)
  return (
    <div className="flex shrink-0 flex-wrap items-center gap-2 px-4 pb-3">
      <SkillActionButtons
        {...state}
        fill
        saved={activePrompt !== null && skill.filesSaved !== null && !hasChanged}
        onDownload={() => activePrompt && download(activePrompt.id)}
        onCopy={() => activePrompt && copy(activePrompt.id)}
      />
      {dialogs}
    </div>
  )
}

function SkillFiles({
  build,
  change,
  libraryId,
  savedFiles,
  skillMd,
}: SidePaneProps & { skillMd: BuiltSkill }) {
  const { openPromptForEdit } = useNavigation()
  const guardScreen = useScreenGuard()
  const documents = useLinkableDocuments(libraryId)
  const { activePrompt, skill } = build
  const changeFiles = (files: readonly SkillFileDraft[]) =>
    change((held) => ({ ...held, skill: { ...held.skill, files } }))
  return (
    <div className="px-4 pb-4">
      <SkillFilesSection
        {...savedFiles}
        files={skill.files}
        filesSaved={skill.filesSaved}
        onChange={changeFiles}
        skillMd={skillMd.text}
        skillId={activePrompt?.id ?? null}
        documents={documents}
        onOpenDocument={(document) => guardScreen(() => openPromptForEdit(document))}
      />
    </div>
  )
}
