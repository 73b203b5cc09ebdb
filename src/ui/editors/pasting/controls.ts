// Pages have names, statuses and questions as buttons.

/** Puts their text in their place. Those that end the line above or below code are commands, such as "Copy". */
export function readButtons(html: HTMLElement) {
  for (const button of [...html.querySelectorAll('button')].reverse()) {
    const words = button.textContent.trim()
    const besideCode = button.closest(':is(div, button):is(:has(+ pre), pre + *)')
    const isCommand = button.closest('pre') || besideCode?.textContent.trim().endsWith(words)
    if (words && !isCommand) button.replaceWith(...button.childNodes)
    else button.remove()
  }
}
