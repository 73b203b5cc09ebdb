/*
 * Lists the instructions of the current scope beside an editor for the chosen one. A click goes
 * through choose, which lets the unsaved-text guard decide before show changes the place. The
 * editor is keyed by scope and entry id, so a different choice mounts a fresh one and no typed
 * text carries over. Saving writes the edited entry into the set that store hands over.
 */
import { useRef } from 'react'
import { withAiInstruction } from '../../../../../shared/ai/instructions/editing.ts'
import type { AiInstructionId } from '../../../../../shared/ai/instructions/ids.ts'
import { hasNewerDefault } from '../../../../../shared/ai/instructions/instructionSet.ts'
import { aiInstructionDefaultFor } from '../../../../../shared/ai/instructions/shippedSets.ts'
import { cn } from '../../../../foundation/controls/cn.ts'
import { InstructionEditor } from './InstructionEditor.tsx'
import { Markers } from './Markers.tsx'
import { GROUP_LABELS, scopeLabel } from './scopes.ts'
import { guardInstruction } from './unsavedInstruction.ts'
import type { InstructionPlace } from './useInstructionPlace.ts'
import type { StoreInstructions } from './useInstructions.ts'

/** In a narrower window the list stands above the editor. */
const SIDE_BY_SIDE = '(width >= 1024px)'

interface InstructionTextsProps {
  place: InstructionPlace
  store: StoreInstructions
}

export function InstructionTexts({ place, store }: InstructionTextsProps) {
  const { scope, entries, entry } = place
  // Points at the wrapper around the editor, which stays mounted when the keyed editor inside is
  // replaced, so it can be scrolled to at any time.
  const editor = useRef<HTMLDivElement>(null)

  function choose(id: AiInstructionId) {
    // Choosing the entry that is already open discards nothing, so it skips the guard. It still
    // calls show, which brings the editor into view in a narrow window.
    if (id === entry.id) show(id)
    else guardInstruction(() => show(id))
  }
  function show(id: AiInstructionId) {
    place.setEntry(id)
    // At 1024px the editor is beside the list and needs no scrolling; at 1023px it lies below.
    if (window.matchMedia(SIDE_BY_SIDE).matches) return
    // Waits for the next frame, to give the chosen entry time to render before the scroll.
    requestAnimationFrame(() => editor.current?.scrollIntoView({ behavior: 'smooth' }))
  }

  return (
    <div className="min-[1024px]:grid min-[1024px]:grid-cols-[264px_minmax(0,1fr)] min-[1024px]:divide-x">
      {/* As high as the editor beside it, whatever its length. */}
      <div className="relative max-[1024px]:h-72 max-[1024px]:border-b">
        <ul aria-label="Instructions" className="absolute inset-0 overflow-y-auto p-2">
          {entries.map((each) => (
            <li key={each.id}>
              <button
                type="button"
                aria-current={each === entry || undefined}
                onClick={() => choose(each.id)}
                className={cn(
                  'block w-full cursor-pointer rounded-row px-2 py-1.5 text-left hover:bg-hover',
                  each === entry && 'bg-press',
                )}
              >
                <span className="flex flex-wrap items-center gap-1.5 font-medium">
                  {aiInstructionDefaultFor(each.id, scope).label}
                  <Markers isModified={each.userModified} isNewer={hasNewerDefault(each)} />
                </span>
                <span className="block text-caption text-text-3">
                  {GROUP_LABELS[each.target]} · {scopeLabel(scope)}
                </span>
              </button>
            </li>
          ))}
        </ul>
      </div>
      <div ref={editor} className="min-w-0 p-4">
        <InstructionEditor
          key={`${scope} ${entry.id}`}
          entry={entry}
          onSave={(next) => store((set) => withAiInstruction(set, next))}
        />
      </div>
    </div>
  )
}
