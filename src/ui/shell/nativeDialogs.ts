/** The browser's own dialogs leave the window without keyboard focus: it is asked for again. */
export function refocusAfterNativeDialogs() {
  window.alert = refocusAfter(window.alert)
  window.confirm = refocusAfter(window.confirm)
  window.prompt = refocusAfter(window.prompt)
}

function refocusAfter<Args extends unknown[], Answer>(
  dialog: (...args: Args) => Answer,
): (...args: Args) => Answer {
  return (...args) => {
    const answer = dialog.apply(window, args)
    window.brindleWick?.refocusWindow?.()
    return answer
  }
}
