/** Reads at the first need, and gives the same from then on. */
export function once<Value extends object>(read: () => Value): () => Value {
  let value: Value | undefined
  return () => {
    value ??= read()
    return value
  }
}
