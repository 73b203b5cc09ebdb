/*
 * An icon button labelled "Fit to card"; it keeps no state and leaves the fitting to onFit.
 */
import { Maximize } from 'lucide-react'
import { IconButton } from '../../foundation/controls/IconButton.tsx'

interface FitButtonProps {
  disabled?: boolean
  onFit: () => void
}

export function FitButton({ disabled = false, onFit }: FitButtonProps) {
  return (
    <IconButton label="Fit to card" size="icon-row" disabled={disabled} onClick={onFit}>
      <Maximize aria-hidden />
    </IconButton>
  )
}
