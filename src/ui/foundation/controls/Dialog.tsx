import { X } from 'lucide-react'
import { Dialog as Primitive } from 'radix-ui'
import {
  type ComponentProps,
  createContext,
  type FocusEvent,
  use,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { cn } from './cn.ts'
import { keepFocus, keepFocusInScreen } from './keepFocus.ts'
import { useLayerState } from './layers.ts'

const Waits = createContext(false)

interface Opening {
  isOpen: boolean
  /** What had the focus when the dialog opened; for a row of a menu, the menu's button. */
  opener: HTMLElement | null
  /** Counts the openings. */
  round: number
}
const CurrentOpening = createContext<Opening>({ isOpen: false, opener: null, round: 0 })

export function Dialog({
  open,
  defaultOpen,
  onOpenChange,
  ...props
}: ComponentProps<typeof Primitive.Root>) {
  const { waits, ...layer } = useLayerState({ open, defaultOpen, onOpenChange })
  const opening = useOpening(layer.open || waits)
  return (
    <Waits value={waits}>
      <CurrentOpening value={opening}>
        <Primitive.Root {...layer} {...props} />
      </CurrentOpening>
    </Waits>
  )
}

export const DialogTrigger = Primitive.Trigger

const PLACES = {
  center: {
    card: 'inset-0 m-auto h-fit max-h-[calc(100dvh-2rem)] w-[calc(100%-2rem)] max-w-lg rounded-dialog border data-[state=closed]:animate-dialog-out data-[state=open]:animate-dialog-in',
    // What the keyboard scrolls to must not end up beneath the header or the buttons.
    // The scroll bar keeps out of the round corners.
    body: 'gap-5 scroll-pt-32 scroll-pb-20 overflow-y-auto p-5 [&::-webkit-scrollbar-track]:my-2',
  },
  right: {
    card: 'inset-y-0 right-0 w-95 max-w-full border-l data-[state=closed]:animate-dialog-out data-[state=open]:animate-panel-in',
    body: 'flex-1',
  },
}

/**
 * The card of a dialog (`max-w-110` for a question, as it is for a form), or with `place`
 * the side panel. What the person has typed in it outlasts the lock.
 */
export function DialogContent({
  place = 'center',
  className,
  children,
  onInteractOutside,
  ...props
}: ComponentProps<typeof Primitive.Content> & { place?: keyof typeof PLACES | undefined }) {
  const waits = use(Waits)
  const opening = use(CurrentOpening)
  const content = useFocusGivenBack(opening)
  const { body, noteFocus } = useFocusAfterWaiting(waits)
  /** The opening in which something was typed. */
  const typedIn = useRef(0)

  return (
    // Opened again while it still fades out, it starts anew: the old one would take it along.
    <Primitive.Portal key={opening.round} forceMount={waits || undefined}>
      <Primitive.Overlay
        hidden={waits}
        // A click on it leaves the caret in the dialog.
        onMouseDown={(event) => event.preventDefault()}
        // While it fades out, the next click is already for the screen.
        className="fixed inset-0 z-50 bg-scrim data-[state=closed]:pointer-events-none! data-[state=closed]:animate-dialog-out"
      />
      <Primitive.Content
        ref={content}
        hidden={waits}
        data-dialog=""
        onFocusCapture={noteFocus}
        onInputCapture={({ target }) => {
          if (target instanceof Element && target.matches(TEXTS)) typedIn.current = opening.round
        }}
        onInteractOutside={(event) => {
          // A click beside the dialog is easily one too many: it never drops a text.
          const isWithin = content.current?.contains(event.target as Node)
          if (isWithin || typedIn.current === opening.round) event.preventDefault()
          onInteractOutside?.(event)
        }}
        onCloseAutoFocus={(event) => event.preventDefault()}
        className={cn(
          'fixed z-50 flex flex-col border-line bg-raised shadow-dialog outline-none data-[state=closed]:pointer-events-none!',
          PLACES[place].card,
          className,
        )}
        {...props}
      >
        <div ref={body} className={cn('flex min-h-0 flex-col', PLACES[place].body)}>
          {children}
        </div>
        <Primitive.Close className="absolute top-3 right-3 z-10 flex size-7 items-center justify-center rounded-row text-text-3 hover:bg-hover hover:text-text">
          <X aria-hidden />
          <span className="sr-only">Close</span>
        </Primitive.Close>
      </Primitive.Content>
    </Primitive.Portal>
  )
}

const TEXTS =
  'textarea, [contenteditable="true"], input:not([type="checkbox"], [type="radio"], [type="search"])'

/** What is above everything else: a message within it can be read and clicked. */
export function topDialog(): Element | null {
  return [...document.querySelectorAll('[data-dialog][data-state="open"]')].at(-1) ?? null
}

/**
 * After the lock, all open dialogs come back at once, and each hides the others from screen
 * readers: the top one is kept out of that. For what stands around them all, since its effects
 * come after theirs.
 */
export function useTopDialogRead(isLocked: boolean) {
  const top = useRef<Element>(null)
  useLayoutEffect(() => {
    if (isLocked) return
    top.current = topDialog()
    top.current?.setAttribute(NEVER_HIDDEN, '')
  }, [isLocked])
  useEffect(() => {
    if (!isLocked) top.current?.removeAttribute(NEVER_HIDDEN)
  }, [isLocked])
}

const NEVER_HIDDEN = 'data-radix-aria-hidden-exclude'

/** Stays in sight while a long dialog is scrolled. */
export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return (
    <div
      className={cn(
        'sticky -top-5 z-10 -mt-5 -mb-2 flex flex-col gap-2 bg-raised pt-5 pb-2',
        className,
      )}
      {...props}
    />
  )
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

function useOpening(isOpen: boolean): Opening {
  const [state, setState] = useState<Opening>({
    isOpen: false,
    opener: null,
    round: 0,
  })
  if (isOpen !== state.isOpen) {
    setState(
      isOpen ? { isOpen, opener: focusedControl(), round: state.round + 1 } : { ...state, isOpen },
    )
  }
  return state
}

function focusedControl(): HTMLElement | null {
  const focused = document.activeElement
  const menuButtonId = focused?.closest('[role="menu"]')?.getAttribute('aria-labelledby')
  const control = menuButtonId ? document.getElementById(menuButtonId) : focused
  return control instanceof HTMLElement ? control : null
}

/**
 * When a dialog closes, the focus goes back to what opened it, unless something has taken it
 * meanwhile. It does so at once, not when the dialog has faded out: the person may be typing on.
 */
function useFocusGivenBack({ isOpen, opener }: Opening) {
  const content = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (!isOpen) return
    return () => {
      const focused = document.activeElement
      if (focused !== document.body && !content.current?.contains(focused)) return
      if (focused instanceof HTMLElement) focused.blur()
      opener?.focus()
      // It may be gone by now: then the dialog beneath has the focus, or the screen.
      keepFocus(document.querySelector('[role="dialog"][data-state="open"]'))
      keepFocusInScreen()
    }
  }, [isOpen, opener])
  return content
}

/**
 * After the lock, the focus goes back to where it was in the dialog, or to the first control of
 * one that has only now come into sight.
 */
function useFocusAfterWaiting(waits: boolean) {
  const body = useRef<HTMLDivElement>(null)
  const lastFocused = useRef<HTMLElement>(null)
  useEffect(() => {
    if (!waits) return
    return () => {
      const place = lastFocused.current ?? body.current?.querySelector<HTMLElement>('input, button')
      place?.focus()
    }
  }, [waits])
  return {
    body,
    noteFocus(event: FocusEvent<HTMLElement>) {
      lastFocused.current = event.target
    },
  }
}
