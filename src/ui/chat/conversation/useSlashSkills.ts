import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import type { OpenChat } from '../session/useChatSession.ts'
import { chosenSkill, type SkillChoice } from '../skills/skillChoices.ts'
import {
  draftWithPickedSkill,
  namedSkill,
  skillsForSlash,
  skillTokenLength,
  slashQuery,
} from '../skills/slashSkill.ts'

/** The chat's skill as a word at the start of the message box, and the list behind its "/". */
export function useSlashSkills(
  { session, draft, skillId, busy }: OpenChat,
  skills: readonly SkillChoice[],
  box: RefObject<HTMLTextAreaElement | null>,
) {
  const [caret, setCaret] = useState(0)
  const [activeIndex, setActiveIndex] = useState(0)
  const [dismissed, setDismissed] = useState<string | null>(null)
  const nextCaret = useRef<number | null>(null)
  useLayoutEffect(() => {
    if (nextCaret.current === null) return
    box.current?.setSelectionRange(nextCaret.current, nextCaret.current)
    nextCaret.current = null
  })

  const skill = chosenSkill(skillId, skills)
  const tokenLength = skillTokenLength(draft, skill)
  const query = slashQuery(draft)
  const isInWord = query !== null && !busy && tokenLength === 0 && caret <= query.length + 1
  const matches = isInWord && query !== dismissed ? skillsForSlash(skills, query) : []
  const active = matches[Math.min(activeIndex, matches.length - 1)]

  function pick(picked: SkillChoice) {
    const next = draftWithPickedSkill(draft, picked)
    nextCaret.current = picked.slug.length + 2
    session.setDraft(next)
    setActiveIndex(0)
    setDismissed(null)
    void session.setSkill(picked.id)
    box.current?.focus()
  }

  function removeToken() {
    nextCaret.current = 0
    session.setDraft(draft.slice(tokenLength).replace(/^ /, ''))
    void session.setSkill(null)
  }

  function isAfterToken({ selectionStart, selectionEnd }: HTMLTextAreaElement): boolean {
    const afterSpace = draft[tokenLength] === ' ' ? tokenLength + 1 : tokenLength
    const isThere = selectionStart === tokenLength || selectionStart === afterSpace
    return tokenLength > 0 && selectionStart === selectionEnd && isThere
  }

  /** Tells whether the key was for the skill. */
  function takeKey(event: KeyboardEvent<HTMLTextAreaElement>): boolean {
    const take = (act: () => void) => {
      event.preventDefault()
      act()
      return true
    }
    if (event.key === 'Backspace' && isAfterToken(event.currentTarget)) return take(removeToken)
    if (!active) return false
    const index = matches.indexOf(active)
    const step = (by: number) => () =>
      setActiveIndex((index + by + matches.length) % matches.length)
    switch (event.key) {
      case 'ArrowDown':
        return take(step(1))
      case 'ArrowUp':
        return take(step(-1))
      case 'Enter':
      case 'Tab':
        return !event.shiftKey && take(() => pick(active))
      case 'Escape':
        // Only the list is left, not the screen.
        event.stopPropagation()
        return take(() => setDismissed(query))
    }
    return false
  }

  function change(text: string, selectionStart: number) {
    if (skillTokenLength(text, skill) === 0) {
      // Who knows its name types on, past the list, unless they have closed it.
      const named = slashQuery(text) === dismissed ? null : namedSkill(text, skills)
      if (named || tokenLength > 0) void session.setSkill(named?.id ?? null)
    }
    session.setDraft(text)
    setCaret(selectionStart)
    setActiveIndex(0)
    if (slashQuery(text) !== dismissed) setDismissed(null)
  }

  return { tokenLength, matches, active, setActiveIndex, pick, takeKey, change, setCaret }
}
