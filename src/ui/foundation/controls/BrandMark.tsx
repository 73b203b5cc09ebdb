interface BrandMarkProps {
  /** In pixels. */
  size?: number
  /** Its accessible name; empty where a text beside it says the same. */
  title?: string
}

const SMALLEST_SIZE = 20

export function BrandMark({ size = 24, title = 'Brindlewick' }: BrandMarkProps) {
  const pixels = Math.max(size, SMALLEST_SIZE)
  return (
    <svg
      role="img"
      aria-label={title}
      aria-hidden={title === ''}
      viewBox="0 0 24 24"
      width={pixels}
      height={pixels}
      fill="currentColor"
      className="shrink-0"
    >
      <path d="M3 7h5v15H3z" />
      <path d="M9 11h6.5a5.5 5.5 0 0 1 0 11H9z" />
      <path className="fill-flame" d="M3 6V3.5A2.5 2.5 0 0 1 5.5 1H8v2.5A2.5 2.5 0 0 1 5.5 6z" />
    </svg>
  )
}
