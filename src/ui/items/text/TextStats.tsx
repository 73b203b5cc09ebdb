import { textStatsLine } from './textStats.ts'

interface TextStatsProps {
  /** As it is copied. */
  text: string
  /** The most characters that the person wants it to have. */
  limit?: number | null
}

/** How long a text is, and by how much it is too long. */
export function TextStats({ text, limit = null }: TextStatsProps) {
  return (
    <div className="text-caption">
      <p className="text-text-3">{textStatsLine(text, limit)}</p>
      <CharLimitWarning characters={text.length} limit={limit} />
    </div>
  )
}

interface CharLimitWarningProps {
  characters: number
  limit: number | null
}

/** Nothing while the text keeps within its limit. */
export function CharLimitWarning({ characters, limit }: CharLimitWarningProps) {
  if (!limit || characters <= limit) return null
  const excess = characters - limit
  return (
    <p role="status" className="text-caption text-ember">
      Exceeds {limit.toLocaleString()}-character limit by {excess.toLocaleString()}{' '}
      {excess === 1 ? 'character' : 'characters'}.
    </p>
  )
}
