// Pages have names, statuses and questions as buttons, and what is done as ticked boxes.

/** But for those that only open a menu. */
const BOX = '[type=checkbox]:not([role=button])'
/** Lists have signs of their own for it, and tables have some to select their rows. */
const NOT_IN_TEXT = `li > *, li > :first-child > *, table:has(:is(thead, th) ${BOX}) *`

/** Puts text in the place of each. */
export function readControls(html: HTMLElement): void {
  readButtons(html)
  for (const box of html.querySelectorAll(`${BOX}:not(${NOT_IN_TEXT})`)) {
    box.replaceWith(box.hasAttribute('checked') ? '☑ ' : '☐ ')
  }
}

/** Those that end the line above or below code are commands, such as "Copy". */
function readButtons(html: HTMLElement) {
  for (const button of [...html.querySelectorAll('button')].reverse()) {
    const words = button.textContent.trim()
    const besideCode = button.closest(
      ':is(div, button):is(:has(+ pre, + div > pre:first-child), pre + *)',
    )
    const isCommand = button.closest('pre') || besideCode?.textContent.trim().endsWith(words)
    if (!words || isCommand) {
      button.remove()
      continue
    }
    if (button.previousSibling instanceof HTMLButtonElement) button.before(' ')
    button.replaceWith(...button.childNodes)
  }
}
