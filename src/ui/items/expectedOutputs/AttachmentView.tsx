import { Paperclip } from 'lucide-react'
import { useEffect, useState } from 'react'
import type { ExpectedOutput } from '../../../shared/items.ts'
import { apiClient } from '../../foundation/api/apiClient.ts'
import {
  Dialog,
  DialogContent,
  DialogTitle,
  DialogTrigger,
} from '../../foundation/controls/Dialog.tsx'
import { FieldError } from '../../foundation/controls/FieldError.tsx'
import { useAnswer } from '../../foundation/useAnswer.ts'
import { formatAttachmentSize } from './displayEntries.ts'

type Attachment = NonNullable<ExpectedOutput['attachment']>

interface SavedAttachmentProps {
  /** Of the expected output that it belongs to. */
  id: string
  attachment: Attachment
}

/**
 * A file that the back end keeps. It is fetched and shown through an address of this window's
 * own, since no address may carry the token.
 */
export function SavedAttachment({ id, attachment }: SavedAttachmentProps) {
  const { answer: file, problem } = useAnswer(() => apiClient.expectedOutputs.attachment(id), [id])
  const address = useObjectAddress(file)
  if (problem) return <FieldError>{`Couldn't load ${attachment.filename}.`}</FieldError>
  return address && <AttachmentView address={address} attachment={attachment} />
}

interface HeldAttachmentProps {
  /** None where it was left behind when the program ended. */
  file: File | null | undefined
  attachment: Attachment
}

/** The file of a result that waits for its item. */
export function HeldAttachment({ file, attachment }: HeldAttachmentProps) {
  const address = useObjectAddress(file)
  if (!file) {
    return <LostFile name={attachment.filename}>Add the result again to attach it.</LostFile>
  }
  return address && <AttachmentView address={address} attachment={attachment} />
}

/** Says that a text has come back without its file; `children`: what to do. */
export function LostFile({ name, children }: { name: string; children: string }) {
  return (
    <p className="text-caption wrap-anywhere text-ember">
      “{name}” wasn’t kept when Brindlewick closed. {children}
    </p>
  )
}

function useObjectAddress(file: Blob | null | undefined): string | null {
  const [address, setAddress] = useState<string | null>(null)
  useEffect(() => {
    if (!file) return
    const made = URL.createObjectURL(file)
    setAddress(made)
    return () => {
      URL.revokeObjectURL(made)
      setAddress(null)
    }
  }, [file])
  return address
}

interface AttachmentViewProps {
  address: string
  attachment: Attachment
}

/** An image as a thumbnail that opens, any other file as a link that saves it. */
export function AttachmentView({ address, attachment }: AttachmentViewProps) {
  const { filename, mimeType } = attachment
  /** The address of an image that the browser can't draw, such as a phone's or a scanner's. */
  const [undrawn, setUndrawn] = useState('')
  if (!mimeType.startsWith('image/') || undrawn === address) {
    return <FileLink address={address} attachment={attachment} />
  }
  return (
    <Dialog>
      <DialogTrigger
        aria-label={`View ${filename} full size`}
        className="cursor-zoom-in self-start rounded-row"
      >
        <img
          src={address}
          alt=""
          onError={() => setUndrawn(address)}
          className="max-h-64 max-w-full rounded-row border"
        />
      </DialogTrigger>
      <DialogContent aria-describedby={undefined} className="w-fit max-w-[90vw]">
        <DialogTitle dir="auto" className="truncate">
          {filename}
        </DialogTitle>
        <img src={address} alt={filename} className="max-h-[75dvh] max-w-full object-contain" />
        <FileLink address={address} attachment={attachment} />
      </DialogContent>
    </Dialog>
  )
}

function FileLink({ address, attachment: { filename, size } }: AttachmentViewProps) {
  return (
    <a
      href={address}
      download={filename}
      className="flex min-w-0 items-center gap-1.5 text-accent hover:underline"
    >
      <Paperclip aria-hidden className="size-3.5" />
      <span dir="auto" className="truncate">
        {filename}
      </span>
      <span className="shrink-0">({formatAttachmentSize(size)})</span>
    </a>
  )
}
