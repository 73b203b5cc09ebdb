import { Check, Copy } from 'lucide-react'

interface CopyLabelProps {
  copied: boolean
  /** What the button copies. */
  children: string
}

/** Icon and text of a copy button. It keeps its width while it reads "Copied". */
export function CopyLabel({ copied, children }: CopyLabelProps) {
  return (
    <span
      data-other={copied ? children : 'Copied'}
      // The other text, which nobody sees, has room for an icon as well.
      className="flex flex-col items-center after:invisible after:h-0 after:pl-5.5 after:content-[attr(data-other)_/_'']"
    >
      <span className="flex items-center gap-1.5">
        {copied ? <Check aria-hidden /> : <Copy aria-hidden />}
        {copied ? 'Copied' : children}
      </span>
    </span>
  )
}
