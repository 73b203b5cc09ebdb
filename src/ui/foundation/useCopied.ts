import { useBriefly } from './useBriefly.ts'

/** For a copy control that reads "Copied" for a moment. `words` as in `useBriefly`. */
export function useCopied(words = 'Copied') {
  const { shown: copied, show: showCopied } = useBriefly(words)
  return {
    copied,
    showCopied,
    /** Copies it as it stands; where the clipboard refuses, nothing is shown. */
    copyText: (text: string) => navigator.clipboard.writeText(text).then(showCopied, () => {}),
  }
}
