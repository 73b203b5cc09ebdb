/**
 * Texts that come into the person's own library name variables, and it may have others of the same names. What says
 * something else there comes under a name of its own, and the texts name that: so they read as before.
 */

import { isDeepStrictEqual } from 'node:util'
import { compareCodeUnits } from '../../shared/compareCodeUnits.ts'
import { isPlainObject } from '../../shared/isPlainObject.ts'
import type { Variable } from '../../shared/items.ts'
import { readingKey, readsTheSame } from '../../shared/text/readingKey.ts'
import { lookupByName, VARIABLE_TOKEN_RE, variableTokenName } from '../../shared/text/variables.ts'

type Find = (name: string) => Variable | undefined

type NamesAtHome = {
  /** Of the variables that have to come, by their ids. */
  coming: ReadonlyMap<string, string>
  /** Gives a value whose texts name what they named before. */
  turn: <Value>(value: Value) => Value
}

export function namesAtHome(
  theirs: readonly Variable[],
  own: readonly Variable[],
  libraryName: string,
): NamesAtHome {
  const [findTheirs, findOwn] = [theirs, own].map(finderIn)
  const taken = new Set(own.map(({ name }) => readingKey(name)))
  const coming = new Map<string, Variable>()

  function nameFor(variable: Variable): string {
    for (let number = 0; ; number += 1) {
      const name = possibleName(variable.name, libraryName, number)
      const key = readingKey(name)
      const before = coming.get(key)
      if (!before && !taken.has(key)) {
        coming.set(key, variable)
        return name
      }
      const [other, find] = before ? [before, findTheirs] : [findOwn(name), findOwn]
      const isSame = other && sayTheSame([variable, other], [findTheirs, find])
      if (isSame) return before ? name : other.name
    }
  }

  // Of two with one name, the newest fills the texts.
  const byAge = oldestFirst(theirs).reverse()
  const names = new Map(byAge.map((variable) => [variable.id, nameFor(variable)]))
  const turnText = (text: string) =>
    text.replace(VARIABLE_TOKEN_RE, (token, inner: string) => {
      const name = variableTokenName(inner)
      const next = names.get(findTheirs(name)?.id ?? '') ?? name
      return readsTheSame(next, name) ? token : token.replace(name, () => next)
    })
  return {
    coming: new Map([...coming.values()].map(({ id }) => [id, names.get(id)!])),
    turn: (value) => changeTexts(value, turnText) as typeof value,
  }
}

function possibleName(name: string, libraryName: string, number: number): string {
  if (number === 0) return name
  // No variable's name may hold a brace.
  const from = libraryName.replace(/[{}]/g, '').trim() || 'team'
  return number === 1 ? `${name} (${from})` : `${name} (${from} ${number})`
}

/** A damaged one says nothing. */
function finderIn(variables: readonly Variable[]): Find {
  return lookupByName(oldestFirst(variables).map((variable) => [variable.name, variable]))
}

function oldestFirst(variables: readonly Variable[]): Variable[] {
  return variables
    .filter(({ unreadable }) => !unreadable)
    .toSorted((a, b) => compareCodeUnits(a.updatedAt, b.updatedAt))
}

/** Whether both fill a text alike, each with the variables that it is beside. */
function sayTheSame(
  first: readonly [Variable, Variable],
  [findA, findB]: readonly Find[],
): boolean {
  const pairs = [first]
  const seen = new Set<string>()
  // The loop also visits what it adds.
  for (const [a, b] of pairs) {
    if (!isDeepStrictEqual(whatIsAsked(a), whatIsAsked(b))) return false
    if (a.runtime) continue
    // Every second part is the inside of a token.
    const [partsA, partsB] = [a, b].map(({ value }) => value.split(VARIABLE_TOKEN_RE))
    if (partsA.length !== partsB.length) return false
    for (const [at, part] of partsA.entries()) {
      const other = partsB[at]
      if (at % 2 === 0 && part !== other) return false
      if (at % 2 === 0) continue
      const [nameA, nameB] = [part, other].map(variableTokenName)
      const [nextA, nextB] = [findA(nameA), findB(nameB)]
      if (!nextA || !nextB) {
        // What one of them lacks comes, or is there.
        if (!readsTheSame(nameA, nameB)) return false
      } else if (!seen.has(`${nextA.id} ${nextB.id}`)) {
        seen.add(`${nextA.id} ${nextB.id}`)
        pairs.push([nextA, nextB])
      }
    }
  }
  return true
}

/** What a person is offered for one that asks each time; null for all others. */
function whatIsAsked(variable: Variable): unknown {
  const { runtime, hasDefault, value, hasChoices, choices, choiceLabels, choicesOnly } = variable
  if (!runtime) return null
  return [hasDefault && value, hasChoices && [choices, choiceLabels, choicesOnly]]
}

function changeTexts(value: unknown, change: (text: string) => string): unknown {
  if (typeof value === 'string') return change(value)
  if (Array.isArray(value)) return value.map((entry) => changeTexts(entry, change))
  if (!isPlainObject(value)) return value
  const members = Object.entries(value)
  return Object.fromEntries(members.map(([key, member]) => [key, changeTexts(member, change)]))
}
