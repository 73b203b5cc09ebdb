/*
 * Offers a menu of the kinds of prompt that can be begun. A static prompt and an import are handed
 * to the caller, while the other entries go to the canvas or document screen with a note of what
 * to create. Navigation and import pass through the screen guard first. The chosen action starts
 * in a timeout, after the menu's own select handler has returned.
 */
import { ChevronDown, Plus } from 'lucide-react'
import { Button } from '../foundation/controls/Button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '../foundation/controls/DropdownMenu.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useScreenGuard } from '../foundation/state/useScreen.ts'
import { useFeature } from '../foundation/state/useSettings.tsx'

interface NewPromptMenuProps {
  /**
   * Called without a guard from this menu, unlike onImport.
   */
  onWrite: () => void
  onImport: () => void
  /**
   * Disables only the import entry; the others can still be chosen.
   */
  isImporting: boolean
}

/** Begins a prompt of any kind. */
export function NewPromptMenu({ onWrite, onImport, isImporting }: NewPromptMenuProps) {
  const guardPane = useScreenGuard()
  const { goToScreen } = useNavigation()
  const hasMarkdownEditor = useFeature('markdownEditor')
  // Takes the same arguments as goToScreen, so the entries stay type-checked against the screens
  // and what each accepts.
  const goTo = (...to: Parameters<typeof goToScreen>) => guardPane(() => goToScreen(...to))
  const entries = [
    { label: 'Static prompt', begin: onWrite },
    { label: 'Dynamic prompt', begin: () => goTo('canvas', { create: 'prompt' }) },
    { label: 'Prompt set', begin: () => goTo('canvas', { create: 'set' }) },
    hasMarkdownEditor && {
      label: 'Document',
      // Without the Markdown editor this entry is the value false, which the filter below removes
      // before the list is drawn.
      begin: () => goTo('document', { create: 'document' }),
    },
    { label: 'Skill', begin: () => goTo('document', { create: 'skill' }) },
    { label: 'Import a Skill…', begin: () => guardPane(onImport), disabled: isImporting },
  ].filter((entry) => entry !== false)

  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" size="sm">
          <Plus aria-hidden />
          New
          <ChevronDown aria-hidden className="size-3.5" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {entries.map(({ label, begin, disabled = false }) => (
          <DropdownMenuItem
            key={label}
            disabled={disabled}
            // While it is open, the menu would take the focus back from the new form.
            onSelect={() => setTimeout(begin)}
          >
            {label}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
