const STAND_IN = '[your key]'
const MIN_PIECE = 8
const MIN_MASKED = 12

/** Words as they stand in a text, and what stands between the quotes and colons of data. */
const RUNS = [/\S{8,}/g, /[\p{L}\p{N}_*-]{8,}/gu]

/**
 * Providers like to quote the key that they refuse: whole, cut short, or with its middle
 * masked. None of that is shown.
 */
export function redactKey(message: string, key: string | null): string {
  if (!key) return message
  const withoutKey = message.replace(wholeKey(key), STAND_IN)
  return RUNS.reduce((text, runs) => text.replace(runs, (run) => redactRun(run, key)), withoutKey)
}

/** Where a server needs no key, people enter a word, which may be part of many others. */
function wholeKey(key: string): RegExp {
  const text = RegExp.escape(key)
  const isWord = key.length < MIN_PIECE
  return new RegExp(isWord ? `(?<![\\p{L}\\p{N}])${text}(?![\\p{L}\\p{N}])` : text, 'gu')
}

function redactRun(run: string, key: string): string {
  const core = run.replace(/^[^\p{L}\p{N}_-]+|[^\p{L}\p{N}_-]+$/gu, '')
  const isPiece = core.length >= MIN_PIECE && !core.includes('*') && key.includes(core)
  const isMasked = core.length >= MIN_MASKED && core.includes('***')
  return isPiece || isMasked ? run.replace(core, () => STAND_IN) : run
}
