import { useState } from 'react'
import type { Prompt } from '../../shared/items.ts'
import type { MarkdownDocMode } from '../editors/MarkdownDocEditor.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenGuard } from '../foundation/state/useScreen.ts'
import { useLatestCallback } from '../foundation/useLatestCallback.ts'
import { type SkillDraft, withSavedFiles } from '../items/skills/draft.ts'
import { FrontMatterCard } from '../items/skills/FrontMatterCard.tsx'
import type { FrontMatterState } from '../items/skills/frontMatter.ts'
import { groupSkillMessages } from '../items/skills/messages.ts'
import { SkillActionButtons } from '../items/skills/SkillActionButtons.tsx'
import { SkillCounters } from '../items/skills/SkillCounters.tsx'
import { SkillFilesSection } from '../items/skills/SkillFilesSection.tsx'
import { SkillMdPane } from '../items/skills/SkillMdPane.tsx'
import { useLinkableDocuments } from '../items/skills/useLinkableDocuments.ts'
import { useSavedFiles } from '../items/skills/useSavedFiles.ts'
import { useSkillActions } from '../items/skills/useSkillActions.tsx'
import { AssistedDocEditor } from './AssistedDocEditor.tsx'
import { FormPanes, type PanesProps } from './FormPanes.tsx'
import { useSkillBuild } from './useSkillBuild.ts'

interface SkillPanesProps extends PanesProps {
  skill: SkillDraft
  /** There is something to save. */
  hasChanges: boolean
}

const NO_MESSAGES = groupSkillMessages([], [])

/** A Skill whose instructions are written as one text. */
export function SkillPanes({ skill, hasChanges, ...panes }: SkillPanesProps) {
  const { draft, change, item, libraryId } = panes
  const { openPromptForEdit } = useNavigation()
  const guardScreen = useScreenGuard()
  const [mode, setMode] = useState<MarkdownDocMode>('edit')
  const build = useSkillBuild(draft, skill, libraryId)
  // Nobody has done anything wrong yet.
  const messages = item || hasChanges ? build.messages : NO_MESSAGES
  const documents = useLinkableDocuments(libraryId)
  const actions = useSkillActions(item?.id)
  // What they change isn't drawn anew while the text is typed.
  const changeFrontMatter = useLatestCallback((frontMatter: FrontMatterState) =>
    change({ skill: { ...skill, frontMatter } }),
  )
  const changeDescription = useLatestCallback((description: string) => change({ description }))
  const changeFiles = useLatestCallback((files: SkillDraft['files']) =>
    change({ skill: { ...skill, files } }),
  )
  const openDocument = useLatestCallback((document: Prompt) =>
    guardScreen(() => openPromptForEdit(document)),
  )
  const savedFiles = useSavedFiles(item, skill.filesSaved !== null, (files) =>
    change({ skill: withSavedFiles(skill, files) }),
  )
  return (
    <FormPanes
      {...panes}
      main={
        // The text in it is never higher than this pane.
        <div className="flex h-full flex-col gap-4 scrolls-5 py-4 [container-type:size]">
          <FrontMatterCard
            state={skill.frontMatter}
            onChange={changeFrontMatter}
            description={draft.description}
            onChangeDescription={changeDescription}
            maxCharCount={draft.maxCharCount}
            messages={messages}
          />
          <AssistedDocEditor
            assist={{
              itemId: item?.id,
              name: draft.name,
              onAccept: (aiRun) => change({ aiRun }),
            }}
            variant="skill"
            text={draft.text}
            onChangeText={(text) => change({ text })}
            mode={mode}
            onModeChange={setMode}
            name={draft.name}
            fileText={build.text}
            actions={
              <SkillActionButtons
                saved={item !== null && !hasChanges && skill.filesSaved !== null}
                busy={actions.busy}
                copied={actions.copied}
                onDownload={() => item && actions.download(item.id)}
                onCopy={() => item && actions.copy(item.id)}
              />
            }
          />
          <SkillFilesSection
            {...savedFiles}
            files={skill.files}
            filesSaved={skill.filesSaved}
            onChange={changeFiles}
            skillMd={build.text}
            skillId={item?.id ?? null}
            documents={documents}
            onOpenDocument={openDocument}
          />
          {actions.dialogs}
        </div>
      }
      side={
        <>
          <h2 className="font-medium">Preview</h2>
          <SkillMdPane
            text={build.text}
            view="preview"
            emptyMessage="The finished SKILL.md will appear here as you fill in the Skill."
          />
          <SkillCounters
            characters={build.characters}
            lines={build.lines}
            messages={messages.general}
          />
        </>
      }
    />
  )
}
