import { type ClassValue, clsx } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

// The names of theme.css, so that the merge can tell a size from a colour.
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['heading', 'title', 'body', 'ui', 'small', 'caption', 'caps'],
      'font-weight': ['strong'],
      radius: ['chip', 'row', 'field', 'card', 'dialog'],
      shadow: ['button', 'segment', 'menu', 'dialog'],
      animate: ['menu-in', 'menu-out', 'dialog-in', 'dialog-out', 'panel-in'],
    },
  },
})

/** Joins class lists; where two classes set the same property, the later one stays. */
export function cn(...classes: ClassValue[]): string {
  return merge(clsx(classes))
}
