interface ApprovalCodeProps {
  code: string
  /** Whose it is. */
  pc?: string | null | undefined
}

/** Two people compare it, each on their own screen. */
export function ApprovalCode({ code, pc }: ApprovalCodeProps) {
  return (
    <div className="rounded-card border border-line-2 px-3 py-2.5 text-center">
      <p className="overflow-x-auto font-mono text-[15px] font-medium tracking-tight whitespace-nowrap [word-spacing:0.25em] select-all">
        {code}
      </p>
      {pc && <p className="mt-0.5 text-caption text-text-3">{pc}</p>}
    </div>
  )
}
