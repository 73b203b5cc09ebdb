/**
 * The forms that hold text which isn't saved yet. Whatever would take one of them away goes
 * through here first. The person is asked about each, in its own words, and either lets go of
 * all of them, or keeps them all.
 */
import type { ScreenId, ScreenTarget } from './screens.ts'

export interface LeaveQuestion {
  title: string
  text: string
  discardLabel: string
}

export interface UnsavedForm {
  /** Null: it lies above all screens. */
  screen: ScreenId | null
  question: LeaveQuestion
  /** That of the texts which come back to it (`droppedText.ts`). */
  key?: string | undefined
  /** Takes the form away, where that which the person leaves it for doesn't. */
  close(): void
  /** Brings it into sight, where its screen shows something else in its place. */
  show?: (() => void) | undefined
  /** Leads back to where the person was writing. */
  focus(): void
  /** Saves it by itself, together with a form around it, and tells whether that worked; null while it can't be. */
  finish?: (() => Promise<boolean>) | null
  /** What it holds, if that outlasts the form: short ones hold nothing worth it. */
  text?: DroppedText | null
  /** The text that the person let go of last. */
  discarded?: DroppedText | null
}

/** What stands in a form and isn't saved, also once the form has gone (`droppedText.ts`). */
export interface DroppedText {
  /** The same for the form that takes it back. */
  key: string
  /** What the form held. */
  held: unknown
  /** What was closed, such as "“Refund policy”". */
  what: string
  /** The id of what is changed in it; none where that is new. */
  changes?: string | null | undefined
  /** Where the form opens. */
  target?: ScreenTarget | undefined
  /** Opens the form where no screen does. */
  reopen?(): void
  /** Names what opens the form inside its screen (`useOpener`). */
  opener?: string
  /** It outlasts the program, as all does that stands in a form and doesn't say otherwise. */
  isKept?: boolean
  /** Values for a single copy: once they are closed, the next start doesn't offer them. */
  isForOneCopy?: true
  /** The screen where somebody closed it; none where the program ended under it. */
  closedIn?: ScreenId
}

/** What the person wants to do, and has to let go of some forms for. */
interface Leave {
  isTaken: (form: UnsavedForm) => boolean
  discarded: Set<UnsavedForm>
  proceed: (discarded: ReadonlySet<UnsavedForm>) => void
}

/** Also those in which nothing is written yet. */
const open = new Set<UnsavedForm>()
const unsaved = new Set<UnsavedForm>()
const listeners = new Set<() => void>()
let leave: Leave | null = null
let asked: UnsavedForm | null = null

/** Gives the function for when it closes. */
export function openForm(form: UnsavedForm): () => void {
  open.add(form)
  tellListeners()
  return () => {
    open.delete(form)
    tellListeners()
  }
}

/** Whether a form stands in a screen, be it an empty one. */
export function hasForm(screen: ScreenId): boolean {
  return [...open].some((form) => form.screen === screen)
}

export function addUnsavedForm(form: UnsavedForm) {
  unsaved.add(form)
  tellListeners()
}

/** Its text is saved, or it is gone. If the person is just being asked about it, that is settled. */
export function settleForm(form: UnsavedForm) {
  unsaved.delete(form)
  tellListeners()
  if (form === asked) moveOn()
}

/** What would be lost with a form: neither saved nor discarded. */
export function unsavedText(form: UnsavedForm): DroppedText | null {
  const { text, discarded, screen } = form
  if (!text || !unsaved.has(form) || (discarded && isSameText(text, discarded))) return null
  // A form inside another opens in that one's place.
  const around = [...open].find((other) => other.screen === screen && other.text?.target)
  return { isKept: true, ...text, target: text.target ?? around?.text?.target }
}

/** Whether a form holds the same as before; what it holds is never changed, only replaced. */
export function isSameText(one: DroppedText, other: DroppedText): boolean {
  const [now, before] = [one.held, other.held].map(
    (held) => new Map(Object.entries(held as object)),
  )
  return one.key === other.key && [...now!].every(([name, value]) => value === before!.get(name))
}

/** All that outlasts the program, those in other forms last. */
export function unsavedTexts(): DroppedText[] {
  const texts = [...unsaved].flatMap((form) => unsavedText(form) ?? []).filter((it) => it.isKept)
  return texts.sort((a, b) => Number(Boolean(a.opener)) - Number(Boolean(b.opener)))
}

/** Whether something is being written in a screen. */
export function hasUnsavedForm(screen: ScreenId | null): boolean {
  return [...unsaved].some((form) => form.screen === screen)
}

/** Lets a form close itself, once its text is settled. */
export function closeForm(form: UnsavedForm) {
  const isIt = (other: UnsavedForm) => other === form
  if (unsaved.has(form)) guardForms(isIt, () => {})
  else form.close()
}

/** Goes on at once when no such form holds text, else when the person has let go of each. */
export function guardForms(isTaken: Leave['isTaken'], proceed: () => void) {
  begin(isTaken, (discarded) => {
    for (const form of discarded) form.close()
    proceed()
  })
}

/** Saves those that can be saved by themselves. False: one of them wasn't, and says why. */
export async function finishForms(isTaken: Leave['isTaken']): Promise<boolean> {
  for (const form of [...unsaved].filter(isTaken)) {
    if (!form.finish || (await form.finish())) continue
    form.focus()
    return false
  }
  return true
}

export function guardScreen(screen: ScreenId | null, proceed: () => void) {
  guardForms((form) => form.screen === screen, proceed)
}

/** For what takes the forms of every screen. Where the window stays after all, so do they. */
export function guardWindow(proceed: Leave['proceed']) {
  begin(() => true, proceed)
}

/** The form that the person is asked about now. */
export function askedForm(): UnsavedForm | null {
  return asked
}

/** Calls back when the answers of `askedForm`, `hasForm` and `hasUnsavedForm` may have changed. */
export function onUnsavedForms(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

export function discardAskedForm() {
  if (!leave || !asked) return
  leave.discarded.add(asked)
  ask(null)
  // The next question opens anew, with the harmless answer first.
  setTimeout(moveOn)
}

/** Everything stays as it is, also what the person had let go of before. */
export function keepUnsavedForms() {
  leave = null
  ask(null)
}

function begin(isTaken: Leave['isTaken'], proceed: Leave['proceed']) {
  leave = { isTaken, discarded: new Set(), proceed }
  moveOn()
}

function moveOn() {
  if (!leave) return
  const { isTaken, discarded, proceed } = leave
  // What was begun last lies on top.
  const next = [...unsaved].findLast((form) => isTaken(form) && !discarded.has(form))
  ask(next ?? null)
  if (next) return
  leave = null
  for (const form of discarded) form.discarded = form.text
  proceed(discarded)
}

function ask(form: UnsavedForm | null) {
  if (form === asked) return
  asked = form
  tellListeners()
}

function tellListeners() {
  for (const listener of listeners) listener()
}
