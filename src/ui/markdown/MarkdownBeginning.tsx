import { memo } from 'react'
import { cutText } from '../../shared/cutText.ts'
import { MarkdownView } from './MarkdownView.tsx'

/** More than a tile or card shows. */
const BEGINNING_LENGTH = 500

interface MarkdownBeginningProps {
  text: string
  /** Clamps it to a few lines. */
  className: string
}

/** The first lines of a text; drawn only once, since lists have hundreds of them. */
export const MarkdownBeginning = memo(({ text, className }: MarkdownBeginningProps) => (
  <MarkdownView compact text={cutText(text, BEGINNING_LENGTH)} className={className} />
))
