export function readFileAsBase64(file: File): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>()
  const reader = new FileReader()
  reader.onload = () => {
    const dataUrl = String(reader.result)
    resolve(dataUrl.slice(dataUrl.indexOf(',') + 1))
  }
  reader.onerror = () => reject(reader.error)
  reader.readAsDataURL(file)
  return promise
}
