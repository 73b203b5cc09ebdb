interface RowNameProps {
  name: string
  /** False where a click on the row does nothing. */
  opens?: boolean
}

/** The name on a row or tile. A click on it is one on the row: so the keyboard opens it too. */
export function RowName({ name, opens = true }: RowNameProps) {
  if (!opens) return <span className="truncate">{name}</span>
  return (
    <button type="button" data-for-row className="min-w-0 truncate rounded-chip text-left">
      {name}
    </button>
  )
}
