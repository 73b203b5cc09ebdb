/*
 * Lets a person pick a folder through the system's dialog and shows the one chosen. The path
 * belongs to the parent: it comes in as `value` and a new one goes out through `onChange`. With
 * `makes`, the wording asks for a place in which that folder is made, instead of the folder
 * itself.
 */
import { Folder } from 'lucide-react'
import { BACKUP_FOLDER_NAME } from '../../../shared/folderNames.ts'
import { Button } from '../../foundation/controls/Button.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { useRequest } from '../../foundation/useRequest.ts'
import { folderLabel } from './folderLabels.ts'

interface FolderPickerProps {
  /**
   * Null until a folder is chosen; that alone decides between the two looks of the picker.
   */
  value: string | null
  onChange: (path: string) => void
  /** Of the system's dialog. */
  title: string
  /** The name of a folder that is made in the chosen place later. */
  makes?: string
  disabled?: boolean
  /** For a step that begins with it. */
  autoFocus?: boolean
}

const CHOSEN = 'flex items-center gap-2 rounded-field border border-line-2 py-1 pr-1 pl-2.5'

export function FolderPicker(props: FolderPickerProps) {
  const { value, onChange, title, makes, disabled, autoFocus } = props
  const { run, running: isChoosing, problem } = useRequest()
  const choose = () =>
    run(async () => {
      // Without `window.brindleWick`, or with no path returned, `onChange` isn't called, so an
      // earlier choice stays.
      const path = await window.brindleWick?.pickFolder(title, makes)
      if (path) onChange(path)
    })

  const isChosen = value !== null
  const thing = makes ? 'place' : 'folder'
  return (
    <div>
      {/* One button, which keeps the keyboard once a folder is chosen. */}
      <div className={isChosen ? CHOSEN : undefined}>
        {isChosen && (
          <>
            <Folder aria-hidden className="text-text-3" />
            <span title={value} className="min-w-0 flex-1 wrap-anywhere">
              {folderLabel(value)}
            </span>
          </>
        )}
        <Button
          autoFocus={autoFocus}
          variant={isChosen ? 'ghost' : 'default'}
          size={isChosen ? 'row' : 'default'}
          busy={isChoosing}
          disabled={disabled}
          onClick={choose}
        >
          {!isChosen && <Folder aria-hidden />}
          {isChosen ? `Choose another ${thing}…` : makes ? 'Choose where…' : 'Choose folder…'}
        </Button>
      </div>
      <FieldError className="mt-1.5">{problem}</FieldError>
      {makes && <p className="mt-1.5 text-caption text-text-3">{makesNote(makes, isChosen)}</p>}
    </div>
  )
}

function makesNote(makes: string, isChosen: boolean): string {
  // The backup folder may exist already and be used again, so its note says more than the one for
  // a folder that is newly made.
  if (makes === BACKUP_FOLDER_NAME) {
    return isChosen
      ? 'Brindlewick keeps backups in this folder.'
      : `Brindlewick keeps backups in a folder called “${makes}” in the place you choose, and makes it if it isn’t there yet.`
  }
  return isChosen
    ? 'Brindlewick makes this folder for you.'
    : `Brindlewick makes a folder called “${makes}” in the place you choose.`
}
