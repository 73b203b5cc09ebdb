import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import {
  type ComponentProps,
  createContext,
  type FocusEvent,
  use,
  useEffect,
  useRef,
  useState,
} from 'react'
import { cn } from './cn.ts'
import { useLayerState } from './layers.ts'

const Waits = createContext(false)
const Opener = createContext<HTMLElement | null>(null)

export function Dialog({
  open,
  defaultOpen,
  onOpenChange,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  const { waits, ...layer } = useLayerState({ open, defaultOpen, onOpenChange })
  const opener = useOpener(layer.open || waits)
  return (
    <Waits value={waits}>
      <Opener value={opener}>
        <Primitive.Root {...layer} {...props} />
      </Opener>
    </Waits>
  )
}

export const DialogTrigger = Primitive.Trigger

const PLACES = {
  center:
    'inset-0 m-auto h-fit max-h-[calc(100dvh-2rem)] w-[calc(100%-2rem)] max-w-lg gap-5 overflow-y-auto rounded-dialog border p-5 data-[state=closed]:animate-dialog-out data-[state=open]:animate-dialog-in',
  right:
    'inset-y-0 right-0 w-95 max-w-full border-l data-[state=closed]:animate-dialog-out data-[state=open]:animate-panel-in',
}

/**
 * The card of a dialog (`max-w-110` for a question, as it is for a form), or with `place`
 * the side panel. What the person has typed in it outlasts the lock.
 */
export function DialogContent({
  place = 'center',
  className,
  children,
  ...props
}: ComponentProps<typeof Primitive.Content> & { place?: keyof typeof PLACES | undefined }) {
  const waits = use(Waits)
  const opener = use(Opener)
  const noteFocus = useFocusAfterWaiting(waits)

  function giveFocusBack(event: Event) {
    event.preventDefault()
    opener?.focus()
  }
  return (
    <Primitive.Portal forceMount={waits || undefined}>
      <Primitive.Overlay
        hidden={waits}
        // While it fades out, the next click is already for the screen.
        className="fixed inset-0 z-50 bg-scrim data-[state=closed]:pointer-events-none! data-[state=closed]:animate-dialog-out"
      />
      <Primitive.Content
        hidden={waits}
        onFocusCapture={noteFocus}
        onCloseAutoFocus={giveFocusBack}
        className={cn(
          'fixed z-50 flex flex-col border-line bg-raised shadow-dialog outline-none data-[state=closed]:pointer-events-none!',
          PLACES[place],
          className,
        )}
        {...props}
      >
        {children}
        <Primitive.Close className="absolute top-3 right-3 flex size-7 items-center justify-center rounded-row text-text-3 hover:bg-hover hover:text-text">
          <X aria-hidden />
          <span className="sr-only">Close</span>
        </Primitive.Close>
      </Primitive.Content>
    </Primitive.Portal>
  )
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('flex flex-col gap-2', className)} {...props} />
}

/** The button row: harmless first, the harmful or filled one last. */
export function DialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div className={cn('flex flex-wrap justify-end gap-2.5', className)} {...props} />
}

export function DialogTitle({ className, ...props }: ComponentProps<typeof Primitive.Title>) {
  return (
    <Primitive.Title
      className={cn('pr-8 text-title font-semibold wrap-anywhere', className)}
      {...props}
    />
  )
}

export function DialogDescription({
  className,
  ...props
}: ComponentProps<typeof Primitive.Description>) {
  return (
    <Primitive.Description
      className={cn('text-pretty wrap-anywhere text-text-2', className)}
      {...props}
    />
  )
}

/** What had the focus when the dialog opened; for a row of a menu, the menu's button. */
function useOpener(isOpen: boolean): HTMLElement | null {
  const [state, setState] = useState<{ isOpen: boolean; opener: HTMLElement | null }>({
    isOpen: false,
    opener: null,
  })
  if (isOpen !== state.isOpen) {
    setState({ isOpen, opener: isOpen ? focusedControl() : state.opener })
  }
  return state.opener
}

function focusedControl(): HTMLElement | null {
  const focused = document.activeElement
  const menuButtonId = focused?.closest('[role="menu"]')?.getAttribute('aria-labelledby')
  const control = menuButtonId ? document.getElementById(menuButtonId) : focused
  return control instanceof HTMLElement ? control : null
}

/** After the lock, the focus goes back to where it was in the dialog. */
function useFocusAfterWaiting(waits: boolean) {
  const lastFocused = useRef<HTMLElement>(null)
  useEffect(() => {
    if (!waits) lastFocused.current?.focus()
  }, [waits])
  return (event: FocusEvent<HTMLElement>) => {
    lastFocused.current = event.target
  }
}
