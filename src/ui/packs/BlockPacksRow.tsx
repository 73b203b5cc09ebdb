import { Check } from 'lucide-react'
import { useState } from 'react'
import { NOT_A_PACK, readPackMeta } from '../../shared/packs.ts'
import type { ListedPack } from '../../shared/schemas/packs.ts'
import { apiClient } from '../foundation/api/apiClient.ts'
import { problemSentence } from '../foundation/api/problemSentence.ts'
import { Button } from '../foundation/controls/Button.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { FileButton } from '../foundation/controls/FileButton.tsx'
import { type RowMessage, RowStatus } from '../foundation/settings/RowStatus.tsx'
import { SettingRow } from '../foundation/settings/SettingRow.tsx'
import { useRowRequest } from '../foundation/settings/useRowRequest.ts'
import { useAppData } from '../foundation/state/useAppData.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import { useAnswer } from '../foundation/useAnswer.ts'
import { useLastShown } from '../foundation/useLastShown.ts'
import { MorePacksLink } from './MorePacksLink.tsx'
import { useAddPack } from './useAddPack.ts'

const FILE = 'file'

/** The packs that come with the application, and the way to add others. */
export function BlockPacksRow() {
  const { packs, problem } = usePacks()
  const { addBuiltIn, addFromFile } = useAddPack()
  const { run, running, message, say } = useRowRequest()
  /** The id of the pack that was added last. */
  const [chosen, setChosen] = useState<string | null>(null)
  const adding = running ? chosen : null
  const messageOn = (id: string) => (chosen === id ? message : null)

  function add(id: string, name: string, request: () => Promise<string>) {
    setChosen(id)
    return run(request, (error) => {
      const reason = problemSentence(error, '')
      return `${name} couldn’t be added${reason ? `: ${reason}` : '.'} Your library is unchanged.`
    })
  }

  async function addFile(file: File) {
    const document = await readJson(file)
    if (readPackMeta(document)) void add(FILE, 'That pack', () => addFromFile(document))
    else {
      setChosen(FILE)
      say(NOT_A_PACK)
    }
  }

  // Whoever was led here by the keyboard begins at the first pack, not at the button below them all.
  if (!packs && !problem) return <SettingRow id="block-packs" />
  return (
    <SettingRow id="block-packs">
      <FieldError className="mt-2">{problem}</FieldError>
      <ul className="mt-1 divide-y">
        {packs?.map((pack) => (
          <PackLine
            key={pack.id}
            pack={pack}
            isAdding={adding === pack.id}
            disabled={adding !== null && adding !== pack.id}
            message={messageOn(pack.id)}
            onAdd={() => add(pack.id, `The ${pack.name}`, () => addBuiltIn(pack.id))}
          />
        ))}
      </ul>
      <div className="mt-2 flex flex-wrap items-center gap-3">
        <FileButton
          accept=".json,application/json"
          variant="outline"
          size="sm"
          busy={adding === FILE}
          disabled={adding !== null && adding !== FILE}
          onChoose={addFile}
        >
          Add a pack from a file…
        </FileButton>
        <MorePacksLink />
      </div>
      <RowStatus message={messageOn(FILE)} />
    </SettingRow>
  )
}

/** Read again whenever something in the library may have changed them. */
function usePacks() {
  const { blocks, prompts, variables } = useAppData()
  const { packItems } = useSettings().settings
  const { answer, problem } = useAnswer(
    apiClient.packs.list,
    [blocks, prompts, variables, packItems],
    'The packs couldn’t be loaded. Close and reopen Brindlewick, then try again.',
  )
  const { shown } = useLastShown(answer ?? null)
  return { packs: shown, problem }
}

interface PackLineProps {
  pack: ListedPack
  isAdding: boolean
  disabled: boolean
  /** What came of adding it. */
  message: RowMessage | null
  onAdd: () => void
}

function PackLine({ pack, isAdding, disabled, message, onAdd }: PackLineProps) {
  const { name, description, version, addedVersion, state } = pack
  const counts = `${pack.blocks} blocks, ${pack.prompts} prompts, ${pack.variables} variables.`
  const isOther = addedVersion !== null && addedVersion !== version
  return (
    <li className="flex items-start gap-6 py-2.5">
      <div className="min-w-0 flex-1">
        <h4 className="font-medium">{name}</h4>
        <p className="text-pretty text-text-3">
          {description} {counts}
        </p>
        <p className="text-caption text-text-3">
          Version {version}
          {isOther && `. Version ${addedVersion} was added from a file.`}
        </p>
        <RowStatus message={message} />
      </div>
      {state === 'all' ? (
        // Not disabled: who has just pressed it goes on from here.
        <Button
          variant="ghost"
          size="row"
          aria-disabled
          tabIndex={-1}
          aria-label={`The ${name} is added`}
          className="pointer-events-none opacity-50"
        >
          <Check aria-hidden />
          Added
        </Button>
      ) : (
        <Button
          variant="outline"
          size="row"
          busy={isAdding}
          disabled={disabled}
          aria-label={state === 'some' ? `Add the missing items of the ${name}` : `Add the ${name}`}
          onClick={onAdd}
        >
          {state === 'some' ? 'Add missing items' : 'Add'}
        </Button>
      )}
    </li>
  )
}

/** Undefined for what is no JSON. */
async function readJson(file: File): Promise<unknown> {
  try {
    return JSON.parse(await file.text())
  } catch {
    return undefined
  }
}
