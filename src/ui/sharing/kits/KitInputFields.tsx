import { useId, useState } from 'react'
import type { KitInput } from '../../../shared/schemas/kits.ts'
import { FileButton } from '../../foundation/controls/FileButton.tsx'
import { Input } from '../../foundation/controls/Input.tsx'
import { Label } from '../../foundation/controls/Label.tsx'

interface KitInputFieldsProps {
  /** What they begin with, for who comes back to them. */
  brought?: KitInput | null
  /** Null until both halves are there. */
  onChange: (kit: KitInput | null) => void
  disabled?: boolean
}

/** Asks for a recovery kit: its file and its code. */
export function KitInputFields({ brought, onChange, disabled }: KitInputFieldsProps) {
  const id = useId()
  const [file, setFile] = useState(brought ? { name: 'Your kit file', text: brought.file } : null)
  const [code, setCode] = useState(brought?.code ?? '')

  function report(text: KitInput['file'] | undefined, typed: string) {
    const code = typed.trim().toUpperCase()
    onChange(text && code ? { file: text, code } : null)
  }
  async function choose(chosen: File) {
    const text = await chosen.text()
    setFile({ name: chosen.name, text })
    report(text, code)
  }

  return (
    <div className="flex flex-col gap-3">
      <div className="flex flex-col gap-1.5">
        <span id={`${id}-file`} className="text-caption font-strong">
          Your recovery kit file
        </span>
        <div className="flex items-center gap-2.5 rounded-field border border-line-2 p-1">
          <FileButton
            accept="application/json,.json"
            variant={file ? 'outline' : 'default'}
            size="row"
            aria-describedby={`${id}-file`}
            disabled={disabled}
            onChoose={choose}
          >
            Choose File
          </FileButton>
          <span dir="auto" className="min-w-0 truncate text-text-2">
            {file?.name ?? 'No file chosen'}
          </span>
        </div>
      </div>
      <div className="flex flex-col gap-1.5">
        <Label htmlFor={`${id}-code`}>Its code</Label>
        <Input
          id={`${id}-code`}
          autoComplete="off"
          spellCheck={false}
          disabled={disabled}
          value={code}
          onChange={(event) => {
            setCode(event.target.value)
            report(file?.text, event.target.value)
          }}
          className="font-mono uppercase"
        />
      </div>
    </div>
  )
}
