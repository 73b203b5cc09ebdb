import { createContext, type FormEvent, type ReactNode, use } from 'react'
import type { GuideSlug } from '../../shared/help/sections.ts'
import { bringIntoView } from '../foundation/controls/bringIntoView.ts'
import {
  Dialog,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../foundation/controls/Dialog.tsx'
import { FieldError } from '../foundation/controls/FieldError.tsx'
import { GuideLink } from '../foundation/guides/GuideLink.tsx'

/** False while a dialog that was closed still fades out. */
export const SharingDialogOpen = createContext(true)

interface SharingDialogProps {
  /** Without one, its content begins with a `DialogStep`. */
  title?: ReactNode
  description?: ReactNode
  /** A click outside does it too only with `closesOutside`: there is too much to lose. */
  onClose: () => void
  closesOutside?: boolean
  /** What its button of the type "submit" does, and Enter in a text box. */
  onSubmit?: () => unknown
  /** It can't be closed while this is true. */
  locked?: boolean
  problem?: string
  /** The focus starts on the dialog itself, so that no stray Enter answers it. */
  quiet?: boolean
  className?: string
  children?: ReactNode
}

/** The frame of the dialogs on libraries and kits. */
export function SharingDialog({
  title,
  description,
  onClose,
  closesOutside = false,
  onSubmit,
  locked = false,
  problem = '',
  quiet = false,
  className,
  children,
}: SharingDialogProps) {
  function focusItself(event: Event) {
    event.preventDefault()
    if (event.currentTarget instanceof HTMLElement) event.currentTarget.focus()
  }
  function submit(event: FormEvent) {
    event.preventDefault()
    onSubmit?.()
  }
  return (
    <Dialog open={use(SharingDialogOpen)} onOpenChange={() => locked || onClose()}>
      <DialogContent
        {...(title && !description && { 'aria-describedby': undefined })}
        {...(quiet && { onOpenAutoFocus: focusItself })}
        onInteractOutside={(event) => closesOutside || event.preventDefault()}
        className={className}
      >
        {title && <DialogStep title={title} description={description} />}
        {onSubmit ? (
          <form onSubmit={submit} className="contents">
            {children}
          </form>
        ) : (
          children
        )}
        <FieldError ref={bringIntoView} className="order-1 text-small">
          {problem}
        </FieldError>
      </DialogContent>
    </Dialog>
  )
}

/** What a step of the dialog is called. */
export function DialogStep({ title, description }: { title: ReactNode; description?: ReactNode }) {
  return (
    <DialogHeader>
      <DialogTitle>{title}</DialogTitle>
      {description && <DialogDescription>{description}</DialogDescription>}
    </DialogHeader>
  )
}

interface DialogButtonsProps {
  /** Explain what the dialog is about. */
  guides?: readonly GuideSlug[]
  children?: ReactNode
}

/**
 * The last line of such a dialog: guides at the left, buttons at the right. Where they don't fit side
 * by side, the buttons go together below the guides. It stays in sight while a long dialog is scrolled.
 */
export function DialogButtons({ guides = [], children }: DialogButtonsProps) {
  return (
    <DialogFooter className="order-2 sticky -bottom-5 z-10 -mt-2 -mb-5 items-center bg-raised pt-2 pb-5">
      <div className="mr-auto flex flex-wrap gap-x-4 gap-y-1 empty:hidden">
        {guides.map((slug) => (
          <GuideLink key={slug} slug={slug} />
        ))}
      </div>
      <div className="flex flex-wrap justify-end gap-2.5">{children}</div>
    </DialogFooter>
  )
}
