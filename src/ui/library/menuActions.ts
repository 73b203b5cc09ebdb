// Entries that the right-click menus of several screens share.

import { ArrowLeftRight, Copy, Download, Heart, Star } from 'lucide-react'
import type { Prompt } from '../../shared/items.ts'
import { promptItemKind } from '../../shared/text/categories.ts'
import type { MenuAction } from './contracts.ts'
import { isSkill, kindIdOf } from './entries/promptKinds.ts'

/** Only while the feature "Favorites & ratings" is on. */
export function favoriteRatingActions(
  { favorite, rating }: { favorite: boolean; rating: number | null },
  onToggleFavorite: () => void,
  onSetRating: (rating: number | null) => void,
): MenuAction[] {
  return [
    {
      label: favorite ? 'Remove from favorites' : 'Add to favorites',
      icon: Heart,
      onSelect: onToggleFavorite,
    },
    { label: 'Rating', icon: Star, rating: { value: rating, onChange: onSetRating } },
  ]
}

/** Turns a prompt into a Skill and back; documents and prompt sets stay what they are. */
export function kindChangeActions(
  prompt: Pick<Prompt, 'format' | 'promptType'>,
  onChange: (kind: 'prompt' | 'skill') => void,
): MenuAction[] {
  switch (promptItemKind(prompt.format, prompt.promptType)) {
    case 'skill':
      return [
        { label: 'Make it a prompt', icon: ArrowLeftRight, onSelect: () => onChange('prompt') },
      ]
    case 'prompt':
      return [{ label: 'Make it a Skill', icon: ArrowLeftRight, onSelect: () => onChange('skill') }]
    default:
      return []
  }
}

export function markdownDownloadActions(prompt: Prompt, download: () => void): MenuAction[] {
  if (kindIdOf(prompt) !== 'markdown') return []
  return [{ label: 'Download .md', icon: Download, onSelect: download }]
}

export function skillMenuActions(
  prompt: Prompt,
  download: () => void,
  copy: () => void,
): MenuAction[] {
  if (!isSkill(prompt)) return []
  return [
    { label: 'Download Skill', icon: Download, onSelect: download },
    { label: 'Copy SKILL.md', icon: Copy, onSelect: copy },
  ]
}
