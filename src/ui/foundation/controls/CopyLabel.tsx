import { Check, Copy } from 'lucide-react'

interface CopyLabelProps {
  copied: boolean
  /** What the button copies. */
  children: string
}

/** Icon and text of a copy button. It keeps its width while it reads "Copied". */
export function CopyLabel({ copied, children }: CopyLabelProps) {
  return (
    <>
      {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
      <span
        data-other={copied ? children : 'Copied'}
        className="flex flex-col items-center after:invisible after:h-0 after:content-[attr(data-other)_/_'']"
      >
        {copied ? 'Copied' : children}
      </span>
    </>
  )
}
