/*
 * Draws a turning icon that screen readers skip: the text must tell.
 */
import { LoaderCircle } from 'lucide-react'
import { cn } from './cn.ts'

export function Spinner({ className }: { className?: string | undefined }) {
  return <LoaderCircle aria-hidden className={cn('animate-spin', className)} />
}
