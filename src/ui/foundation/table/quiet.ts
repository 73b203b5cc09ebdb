// What shows only when it is of use: while the pointer or the keyboard is on its row or tile (an
// element with the class `group/entry`), and always on touch.

export const QUIET =
  'opacity-0 group-hover/entry:opacity-100 group-focus-visible/entry:opacity-100 group-has-focus-visible/entry:opacity-100 pointer-coarse:opacity-100'

/** For the buttons at the end of a table row, which cover what is scrolled beneath them. */
export const QUIET_AT_END =
  'opacity-0 group-hover/entry:opacity-100 group-focus-visible/entry:opacity-100 has-focus-visible:opacity-100 pointer-coarse:opacity-100'

/** Buttons that leave their room to the name beside them until they show. */
export const QUIET_BUTTONS = `flex w-0 shrink-0 overflow-hidden group-hover/entry:w-auto group-focus-visible/entry:w-auto group-has-focus-visible/entry:w-auto group-has-focus-visible/entry:overflow-visible pointer-coarse:w-auto ${QUIET}`

/** A check box also shows while anything in the list is selected. */
export const QUIET_CHECKBOX = `${QUIET} aria-checked:opacity-100 in-data-selecting:opacity-100`

/** What stands in the place of a check box until that shows; clicks are for the box alone. */
export const UNTIL_CHECKBOX =
  'pointer-events-none group-hover/entry:opacity-0 group-focus-visible/entry:opacity-0 group-has-focus-visible/entry:opacity-0 pointer-coarse:opacity-0 in-data-selecting:opacity-0'
