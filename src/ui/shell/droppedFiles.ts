/** Nothing here takes files that are dropped on it: the browser would open them in windows of its own. */
export function refuseDroppedFiles() {
  addEventListener('dragover', (event) => {
    if (!event.dataTransfer?.types.includes('Files')) return
    event.preventDefault()
    event.dataTransfer.dropEffect = 'none'
  })
}
