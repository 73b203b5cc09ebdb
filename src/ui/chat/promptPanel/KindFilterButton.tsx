import { Boxes, Filter, GraduationCap, Heart } from 'lucide-react'
import { useId } from 'react'
import { Checkbox } from '../../foundation/controls/Checkbox.tsx'
import { cn } from '../../foundation/controls/cn.ts'
import { IconButton } from '../../foundation/controls/IconButton.tsx'
import { Popover, PopoverContent, PopoverTrigger } from '../../foundation/controls/Popover.tsx'
import type { Icon } from '../../foundation/Icon.ts'
import { PROMPT_KIND_ICONS } from '../../library/entries/itemIcons.ts'
import { isForMarks, PANEL_KINDS, type PanelFilter, type PanelKind } from './panelChoices.ts'

const ICONS: Readonly<Record<PanelKind, Icon>> = {
  favorites: Heart,
  blocks: Boxes,
  static: PROMPT_KIND_ICONS.static,
  dynamic: PROMPT_KIND_ICONS.dynamic,
  markdown: PROMPT_KIND_ICONS.markdown,
  skills: GraduationCap,
  sets: PROMPT_KIND_ICONS.set,
}

interface KindFilterButtonProps {
  filter: PanelFilter
  onChange: (filter: PanelFilter) => void
  hasMarks: boolean
}

/** Chooses the kinds of items that the panel lists. */
export function KindFilterButton({ filter, onChange, hasMarks }: KindFilterButtonProps) {
  const id = useId()
  const offered = PANEL_KINDS.filter((kind) => hasMarks || !isForMarks(kind.id))
  const isTicked = (kind: PanelKind) => filter === null || filter.has(kind)
  const tickedCount = offered.filter((kind) => isTicked(kind.id)).length
  const isActive = tickedCount < offered.length

  function toggle(kind: PanelKind) {
    const next = new Set(filter ?? offered.map(({ id }) => id))
    if (!next.delete(kind)) next.add(kind)
    onChange(offered.every(({ id }) => next.has(id)) ? null : next)
  }

  return (
    <Popover>
      <PopoverTrigger asChild>
        <IconButton
          label={isActive ? 'Filter list (active)' : 'Filter list'}
          hint="Filter list"
          className={cn(isActive && 'text-accent')}
        >
          <Filter aria-hidden className={cn(isActive && 'fill-current')} />
        </IconButton>
      </PopoverTrigger>
      <PopoverContent className="flex w-56 flex-col gap-2">
        <div className="flex items-center gap-2 border-b pb-2">
          <Checkbox
            id={`${id}-all`}
            checked={isActive && tickedCount > 0 ? 'indeterminate' : !isActive}
            onCheckedChange={() => onChange(isActive ? null : new Set())}
          />
          <label htmlFor={`${id}-all`}>(Select All)</label>
        </div>
        {offered.map((kind) => {
          const KindIcon = ICONS[kind.id]
          return (
            <div key={kind.id} className="flex items-center gap-2">
              <Checkbox
                id={`${id}-${kind.id}`}
                checked={isTicked(kind.id)}
                onCheckedChange={() => toggle(kind.id)}
              />
              <label htmlFor={`${id}-${kind.id}`} className="flex items-center gap-2">
                <KindIcon aria-hidden className="text-text-3" />
                {kind.label}
              </label>
            </div>
          )
        })}
      </PopoverContent>
    </Popover>
  )
}
