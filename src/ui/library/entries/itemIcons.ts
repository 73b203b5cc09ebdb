/*
 * Picks the icon of a library entry: a block's by its type, a prompt's by the kind that its format
 * and save mode make.
 */
import {
  BookOpen,
  Braces,
  createLucideIcon,
  FileText,
  ListChecks,
  ListOrdered,
  Ruler,
  Shapes,
  User,
  Zap,
} from 'lucide-react'
import type { Prompt } from '../../../shared/items.ts'
import { type PromptKindId, promptKind } from '../../../shared/text/categories.ts'
import type { Icon } from '../../foundation/Icon.ts'
import type { ArtifactEntry } from './entries.ts'

/** An M and a downward arrow in a frame. */
const MarkdownMarkIcon = createLucideIcon('markdown-mark', [
  ['rect', { x: '2', y: '5', width: '20', height: '14', rx: '2', key: 'frame' }],
  ['path', { d: 'M6 15V9l3 3 3-3v6', key: 'm' }],
  ['path', { d: 'M17 9v6m-2.5-2.5L17 15l2.5-2.5', key: 'arrow' }],
])

/**
 * Keys must be in lower case, since the lookup trims and lowers the type first: " Role " finds the
 * icon of "role". Any other type gets the default icon.
 */
const BLOCK_TYPE_ICONS = new Map<string, Icon>([
  ['role', User],
  ['task', ListChecks],
  ['context', BookOpen],
  ['format', Braces],
  ['constraints', Ruler],
])
const DEFAULT_BLOCK_TYPE_ICON: Icon = Shapes

/**
 * The record type asks for an icon per prompt kind, so a kind added to the ids doesn't compile
 * until it has one here.
 */
export const PROMPT_KIND_ICONS: Readonly<Record<PromptKindId, Icon>> = {
  static: FileText,
  dynamic: Zap,
  markdown: MarkdownMarkIcon,
  set: ListOrdered,
}

export function getBlockTypeIcon(type: string): Icon {
  return BLOCK_TYPE_ICONS.get(type.trim().toLowerCase()) ?? DEFAULT_BLOCK_TYPE_ICON
}

export function getPromptKindIcon(prompt: Pick<Prompt, 'format' | 'saveMode'>): Icon {
  return PROMPT_KIND_ICONS[promptKind(prompt.format, prompt.saveMode)]
}

export function getEntryIcon(entry: ArtifactEntry): Icon {
  return entry.kind === 'block' ? getBlockTypeIcon(entry.type) : getPromptKindIcon(entry.data)
}
