const RELEASE_AFTER_MS = 1000

/** Hands a file to the person, whose computer asks where to put it. */
export function downloadFile(name: string, file: Blob) {
  const address = URL.createObjectURL(file)
  const link = document.createElement('a')
  link.href = address
  link.download = name
  link.click()
  setTimeout(() => URL.revokeObjectURL(address), RELEASE_AFTER_MS)
}
