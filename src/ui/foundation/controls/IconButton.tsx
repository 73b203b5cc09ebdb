import type { ComponentProps, ReactNode } from 'react'
import { Button } from './Button.tsx'
import { cn } from './cn.ts'
import { Hint } from './Tooltip.tsx'

interface IconButtonProps extends Omit<ComponentProps<typeof Button>, 'aria-label' | 'size'> {
  /** Its accessible name, and its tooltip unless `hint` says more. */
  label: string
  hint?: ReactNode
  size?: 'icon' | 'icon-row' | undefined
  /** For a button that turns something on and off. */
  pressed?: boolean | undefined
}

export function IconButton({
  label,
  hint = label,
  size = 'icon',
  variant = 'ghost',
  pressed,
  className,
  ...props
}: IconButtonProps) {
  return (
    <Hint text={hint}>
      <Button
        aria-label={label}
        // The tooltip would be read as a description that repeats the name.
        {...(hint === label && { 'aria-describedby': undefined })}
        aria-pressed={pressed}
        size={size}
        variant={variant}
        className={cn('aria-pressed:bg-press aria-pressed:text-text', className)}
        {...props}
      />
    </Hint>
  )
}
