import { type ReactElement, type ReactNode, useEffect, useRef } from 'react'
import { cn } from '../foundation/controls/cn.ts'
import { MENU_ROW } from '../foundation/controls/menuStyle.ts'
import { Popover, PopoverAnchor, PopoverContent } from '../foundation/controls/Popover.tsx'

interface FieldOption {
  value: string
  title: string
  content: ReactNode
}

interface FieldOptionsProps {
  /** The id of the list, for the text box that controls it. */
  id: string
  label: string
  /** The list is open while there are any. */
  options: readonly FieldOption[]
  /** The row that the keyboard is on; -1: none. */
  current: number
  chosen?: string
  onPoint: (index: number) => void
  onChoose: (value: string) => void
  onClose: () => void
  /** The field that the list drops from. */
  children: ReactElement
}

/** What a text box offers while the person types. The box keeps the focus all the while. */
export function FieldOptions({
  id,
  label,
  options,
  current,
  chosen,
  onPoint,
  onChoose,
  onClose,
  children,
}: FieldOptionsProps) {
  return (
    <Popover offers open={options.length > 0} onOpenChange={onClose}>
      <PopoverAnchor asChild>{children}</PopoverAnchor>
      <PopoverContent
        id={id}
        role="listbox"
        aria-label={label}
        align="start"
        sideOffset={4}
        onOpenAutoFocus={(event) => event.preventDefault()}
        onCloseAutoFocus={(event) => event.preventDefault()}
        // The box closes its list itself when it is left.
        onInteractOutside={(event) => event.preventDefault()}
        // A dialog around the field lets nothing outside of it scroll.
        onWheel={(event) => event.stopPropagation()}
        onMouseDown={(event) => event.preventDefault()}
        className="max-h-[min(16rem,var(--radix-popover-content-available-height))] w-(--radix-popover-trigger-width) p-[3px]"
      >
        {options.map(({ value, title, content }, index) => (
          <OptionRow
            key={value}
            id={optionId(id, index)}
            title={title}
            isCurrent={index === current}
            isChosen={value === chosen}
            onPoint={() => onPoint(index)}
            onChoose={() => onChoose(value)}
          >
            {content}
          </OptionRow>
        ))}
      </PopoverContent>
    </Popover>
  )
}

interface OptionRowProps {
  id: string
  title: string
  isCurrent: boolean
  isChosen: boolean
  onPoint: () => void
  onChoose: () => void
  children: ReactNode
}

function OptionRow({
  id,
  title,
  isCurrent,
  isChosen,
  onPoint,
  onChoose,
  children,
}: OptionRowProps) {
  const row = useRef<HTMLButtonElement>(null)
  useEffect(() => {
    if (isCurrent) row.current?.scrollIntoView({ block: 'nearest' })
  }, [isCurrent])
  return (
    <button
      ref={row}
      id={id}
      type="button"
      role="option"
      tabIndex={-1}
      aria-selected={isChosen}
      data-highlighted={isCurrent || undefined}
      title={title}
      onPointerMove={() => isCurrent || onPoint()}
      onClick={onChoose}
      className={cn('w-full text-left', MENU_ROW, isChosen && 'font-medium')}
    >
      {children}
    </button>
  )
}

export function optionId(listId: string, index: number): string {
  return `${listId}-${index}`
}

/** The row that an arrow key leads to; past either end the list starts over. */
export function nextOption(current: number, step: 1 | -1, count: number): number {
  if (current === -1) return step === 1 ? 0 : count - 1
  return (current + step + count) % count
}
