import { type ChangeEvent, type ComponentProps, useRef } from 'react'
import { Button } from './Button.tsx'

interface FileButtonProps extends Omit<ComponentProps<typeof Button>, 'onClick'> {
  /** What the system's chooser offers, such as ".json". */
  accept: string
  onChoose: (file: File) => void
}

/** Lets the person choose a file. */
export function FileButton({ accept, onChoose, ...props }: FileButtonProps) {
  const chooser = useRef<HTMLInputElement>(null)

  function take({ target }: ChangeEvent<HTMLInputElement>) {
    const [file] = target.files ?? []
    target.value = '' // the same file can be chosen again
    if (file) onChoose(file)
  }
  return (
    <>
      <input ref={chooser} type="file" accept={accept} hidden onChange={take} />
      <Button onClick={() => chooser.current?.click()} {...props} />
    </>
  )
}
