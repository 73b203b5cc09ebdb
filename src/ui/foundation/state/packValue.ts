/**
 * Values as a list for JSON in which what they share stands once: the steps of an undo, or a long text that
 * a form also has as it began. A number in an entry is the place of another. Files are left out.
 */

type Packed =
  | { is: string | number | boolean | null }
  | { list: number[] }
  | { map: [number, number][] }
  | { object: [string, number][] }

export function packValue(value: unknown): Packed[] {
  const packed: Packed[] = []
  const places = new Map<unknown, number>()
  function place(value: unknown): number {
    const known = places.get(value)
    if (known !== undefined) return known
    const entry = pack(value)
    places.set(value, packed.length)
    return packed.push(entry) - 1
  }
  function pack(value: unknown): Packed {
    if (Array.isArray(value)) return { list: value.map(place) }
    if (value instanceof Map) return { map: [...value].map((entry) => entry.map(place) as never) }
    if (value instanceof Blob || value == null) return { is: null }
    if (typeof value !== 'object') return { is: value as string }
    const entries = Object.entries(value).filter(([, value]) => value !== undefined)
    return { object: entries.map(([name, value]) => [name, place(value)]) }
  }
  place(value)
  return packed
}

/** The last entry is the whole. */
export function unpackValue(packed: readonly Packed[]): unknown {
  const values: unknown[] = []
  const at = (place: number) => values[place]
  for (const entry of packed) {
    if ('list' in entry) values.push(entry.list.map(at))
    else if ('map' in entry)
      values.push(new Map(entry.map.map(([key, value]) => [at(key), at(value)])))
    else if ('object' in entry) {
      values.push(Object.fromEntries(entry.object.map(([name, place]) => [name, at(place)])))
    } else values.push(entry.is)
  }
  return values.at(-1)
}
