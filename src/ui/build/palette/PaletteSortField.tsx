import { ArrowDownUp } from 'lucide-react'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../foundation/controls/DropdownMenu.tsx'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { ARTIFACT_SORT_LABELS } from '../../library/browser/columns.ts'
import type { PaletteSortKey } from './usePalette.ts'

interface PaletteSortFieldProps {
  keys: readonly PaletteSortKey[]
  value: PaletteSortKey
  onChange: (key: PaletteSortKey) => void
}

export function PaletteSortField({ keys, value, onChange }: PaletteSortFieldProps) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton label={`Sort by ${ARTIFACT_SORT_LABELS[value]}`}>
          <ArrowDownUp aria-hidden />
        </IconButton>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuRadioGroup
          value={value}
          onValueChange={(key) => onChange(key as PaletteSortKey)}
        >
          {keys.map((key) => (
            <DropdownMenuRadioItem key={key} value={key}>
              {ARTIFACT_SORT_LABELS[key]}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
