import { useState } from 'react'

/**
 * Whether a pane edits its item. That ends when others take the item away, or make of it what is
 * edited elsewhere; an item that the list doesn't have yet is still to come.
 */
export function useEditMode(startsEditing: boolean, isEditable: boolean) {
  const [isEditing, setEditing] = useState(startsEditing)
  const [wasEditable, setWasEditable] = useState(isEditable)
  if (isEditable !== wasEditable) {
    setWasEditable(isEditable)
    if (wasEditable) setEditing(false)
  }
  return [isEditing && isEditable, setEditing] as const
}
