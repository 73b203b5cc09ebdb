import { Plus } from 'lucide-react'
import { findFirstFit } from '../../shared/home/places.ts'
import { addMenuLabel, footprintForType, WIDGET_TYPES } from '../../shared/home/widgets.ts'
import { Button } from '../foundation/controls/Button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../foundation/controls/DropdownMenu.tsx'
import { useNavigation } from '../foundation/state/useNavigation.tsx'
import { useSettings } from '../foundation/state/useSettings.tsx'
import type { HomeLayout } from './useHomeLayout.ts'
import { widgetOf } from './widgets.ts'

export function AddWidgetMenu({ layout }: { layout: HomeLayout }) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button variant="outline" size="sm">
          <Plus aria-hidden />
          Add widget
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="w-60">
        <WidgetOffers layout={layout} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

/** Every widget that there is; those that find no place are out of reach, and it says why. */
function WidgetOffers({ layout: { widgets, grid, addWidget } }: { layout: HomeLayout }) {
  const { features } = useSettings().settings
  const { openSettings } = useNavigation()
  const offers = WIDGET_TYPES.filter((type) => widgetOf(type, features)).map((type) => ({
    type,
    label: addMenuLabel(type),
    fits: findFirstFit(footprintForType(type, grid.columns), widgets, grid) !== null,
  }))
  const isFull = !offers.some(({ fits }) => fits)
  const someDontFit = offers.some(({ fits }) => !fits)

  return (
    <>
      {someDontFit && (
        <>
          <p className="px-2 pt-1.5 pb-1 text-caption text-pretty text-text-2">
            {isFull ? 'Home is full.' : 'Some widgets need more free space.'} Remove a widget, or
            add rows or columns in Settings.
          </p>
          <DropdownMenuItem
            onSelect={() => openSettings({ pane: 'features', section: 'home-grid' })}
            className="text-accent"
          >
            Open Settings → Features
          </DropdownMenuItem>
          <DropdownMenuSeparator />
        </>
      )}
      {offers.map(({ type, label, fits }) => (
        // The pointer passes through an entry that is disabled.
        <div
          key={type}
          role="none"
          title={fits ? undefined : 'Not enough free space on Home for this widget'}
        >
          <DropdownMenuItem
            aria-label={`Add ${label} widget`}
            disabled={!fits}
            onSelect={() => addWidget(type)}
          >
            {label}
            {!fits && !isFull && <span className="ml-auto text-caption text-text-3">No room</span>}
          </DropdownMenuItem>
        </div>
      ))}
    </>
  )
}
