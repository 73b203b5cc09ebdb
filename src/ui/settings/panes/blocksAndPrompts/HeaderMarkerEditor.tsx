/*
 * Edits the marker around block headers, with a live example below the field. Typed text is held
 * apart from the stored marker and saved when the field is left, by Enter, or by Reset. After a
 * successful save the held text is dropped and the field shows the stored marker again; a text
 * that is refused or fails to save stays visible with its problem.
 */
import { useState } from 'react'
import {
  BLOCK_HEADER_MARKER_MAX_LENGTH,
  DEFAULT_BLOCK_FORMAT,
  headerMarkerProblem,
  newHeaderMarkerProblem,
  renderHeader,
} from '../../../../shared/text/blocks.ts'
import { Button } from '../../../foundation/controls/Button.tsx'
import { FieldError } from '../../../foundation/controls/FieldError.tsx'
import { Input } from '../../../foundation/controls/Input.tsx'
import { focusBefore } from '../../../foundation/controls/keepFocus.ts'
import { isComposing } from '../../../foundation/controls/openLayers.ts'
import { useSettings } from '../../../foundation/state/useSettings.tsx'
import { useRequest } from '../../../foundation/useRequest.ts'

/**
 * Taken from the default block format, so Reset and new installations can't disagree about the
 * marker.
 */
const { blockHeaderMarker: DEFAULT_MARKER } = DEFAULT_BLOCK_FORMAT
/**
 * An invented block for the example line. Both header parts are included so that the whole header
 * shows; the content stays empty because just the header is rendered.
 */
const SAMPLE = {
  type: 'Role',
  name: 'Support agent',
  content: '',
  includeType: true,
  includeName: true,
}

/** What stands around the headers of blocks, with a header as an example. */
export function HeaderMarkerEditor({ inputId }: { inputId: string }) {
  const { settings, updateSettings } = useSettings()
  const stored = settings.blockHeaderMarker
  // Text not yet saved, with the stored marker it was typed over. Null means the field shows what
  // is stored. Once the field is left, the text counts only while that marker is still the stored
  // one: if "##" was typed over "#" and "==" then arrives, "==" is shown.
  const [typed, setTyped] = useState<{ text: string; over: string } | null>(null)
  const [hasFocus, setFocus] = useState(false)
  const saving = useRequest(() => "Couldn't save this marker. Try again.")

  // A marker that arrives from elsewhere never changes what is just being typed.
  const text = typed && (hasFocus || typed.over === stored) ? typed.text : stored
  const marker = text.trim()
  // One that an older version allowed may stay.
  const problem = marker === stored ? headerMarkerProblem(marker) : newHeaderMarkerProblem(marker)

  // Holds the text first, so that it stays in the field if it is refused or the request fails. The
  // marker is trimmed for storing, while the held text keeps its spaces.
  function save(text: string) {
    const blockHeaderMarker = text.trim()
    setTyped({ text, over: stored })
    // Nothing is sent for a marker that isn't allowed; the problem is worked out again from the
    // held text on the next render.
    if (newHeaderMarkerProblem(blockHeaderMarker) !== null) return
    void saving.run(async () => {
      // Compared with the latest: another one may still be on its way when this is the old one again.
      await updateSettings((latest) =>
        latest.blockHeaderMarker === blockHeaderMarker ? {} : { blockHeaderMarker },
      )
      // Drops the text only if it is still the one that was saved. Anything typed while the
      // request was running stays.
      setTyped((held) => (held?.text === text ? null : held))
    })
  }

  return (
    <div className="mt-2.5">
      <div className="flex gap-2">
        <Input
          id={inputId}
          value={text}
          maxLength={BLOCK_HEADER_MARKER_MAX_LENGTH}
          autoComplete="off"
          spellCheck={false}
          aria-invalid={problem !== null}
          aria-describedby={`${inputId}-problem`}
          onFocus={() => setFocus(true)}
          onChange={(event) => setTyped({ text: event.target.value, over: stored })}
          onBlur={() => {
            // Leaving the field is what saves, so clicking elsewhere and pressing Enter take the
            // same path.
            setFocus(false)
            save(text)
          }}
          onKeyDown={(event) => {
            // Only leaves the field. Saving here as well would send the marker twice.
            if (event.key === 'Enter') event.currentTarget.blur()
            else if (event.key === 'Escape' && typed && !isComposing(event.nativeEvent)) {
              event.preventDefault() // what was typed is taken back, and the field keeps the focus
              setTyped(null)
            }
          }}
          className="h-8 w-40 font-mono"
        />
        <Button
          variant="outline"
          size="sm"
          aria-label={`Reset the header marker to ${DEFAULT_MARKER}`}
          disabled={text === DEFAULT_MARKER && stored === DEFAULT_MARKER}
          onClick={(event) => {
            // Must come before the save: once both text and stored marker are the default this
            // button is disabled, and a disabled button can't hold the keyboard focus.
            focusBefore(event.currentTarget)
            save(DEFAULT_MARKER)
          }}
        >
          Reset
        </Button>
      </div>
      <FieldError id={`${inputId}-problem`} className="mt-1.5">
        {problem}
      </FieldError>
      <FieldError className="mt-1.5">{saving.problem}</FieldError>
      <p className="mt-1.5 text-small text-text-3">
        {problem === null ? 'Example' : 'Still using'}:{' '}
        <span className="font-mono text-text-2">
          {renderHeader(problem === null ? marker : stored, SAMPLE)}
        </span>
      </p>
    </div>
  )
}
