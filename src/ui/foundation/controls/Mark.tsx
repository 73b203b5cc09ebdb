/** The mark of Brindlewick, 20 px or more. */
export function Mark({ className }: { className?: string | undefined }) {
  return (
    <svg viewBox="0 0 24 24" fill="currentColor" aria-hidden="true" className={className}>
      <path d="M3 7h5v15H3z" />
      <path d="M9 11h6.5a5.5 5.5 0 0 1 0 11H9z" />
      <path className="fill-flame" d="M3 6V3.5A2.5 2.5 0 0 1 5.5 1H8v2.5A2.5 2.5 0 0 1 5.5 6z" />
    </svg>
  )
}
