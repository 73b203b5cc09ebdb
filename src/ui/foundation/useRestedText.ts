import { useEffect, useState } from 'react'

/** Too much to work through with every key, where a key means little work. */
const LONG_TEXT = 200_000
const REST_MS = 300

/** For what is made of a text while it is typed: a very long one changes only once it has rested. */
export function useRestedText(text: string, longText = LONG_TEXT): string {
  const [rested, setRested] = useState(text)
  const isLong = text.length > longText
  // The first long one is there at once.
  if (isLong && rested.length <= longText) setRested(text)
  useEffect(() => {
    if (!isLong) return
    const timer = setTimeout(() => setRested(text), REST_MS)
    return () => clearTimeout(timer)
  }, [text, isLong])
  return isLong ? rested : text
}
