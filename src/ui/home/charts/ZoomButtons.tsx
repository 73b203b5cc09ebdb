import { Minus, Plus } from 'lucide-react'
import { IconButton } from '../../foundation/controls/IconButton.tsx'

interface ZoomButtonsProps {
  zoom: number
  min: number
  max: number
  onZoom: (direction: 1 | -1) => void
}

export function ZoomButtons({ zoom, min, max, onZoom }: ZoomButtonsProps) {
  return (
    <div className="flex items-center">
      <IconButton
        label="Zoom out"
        size="icon-row"
        disabled={zoom <= min}
        onClick={() => onZoom(-1)}
      >
        <Minus aria-hidden />
      </IconButton>
      <span className="min-w-10 text-center tabular-nums">{Math.round(zoom * 100)}%</span>
      <IconButton label="Zoom in" size="icon-row" disabled={zoom >= max} onClick={() => onZoom(1)}>
        <Plus aria-hidden />
      </IconButton>
    </div>
  )
}
