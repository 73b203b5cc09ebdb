/**
 * Variables: named values for the `{{name}}` tokens of texts. A name is unique within its
 * library; changing or deleting a variable leaves the tokens as they are.
 */

import { randomUUID } from 'node:crypto'
import type { DatabaseSync } from 'node:sqlite'
import { AppError } from '../../../shared/errors.ts'
import { PERSONAL_LIBRARY_ID, type Variable } from '../../../shared/items.ts'
import type { Begun } from '../../../shared/schemas/began.ts'
import type {
  LibraryVariable,
  VariableInput,
  VariablePatch,
} from '../../../shared/schemas/variables.ts'
import {
  type ChoiceSettings,
  normalizeChoiceList,
  relabelChoices,
  storedChoiceLabels,
  variableChoicesProblem,
} from '../../../shared/text/choices.ts'
import { readingKey, readsTheSame } from '../../../shared/text/readingKey.ts'
import { capitalsKey, extractVariableNames } from '../../../shared/text/variables.ts'
import { IN_JSON_IDS, type Libraries, scopeSql } from '../../storage/conditions.ts'
import { getDb } from '../../storage/database.ts'
import { encryptString } from '../../storage/encryption.ts'
import { type Row, rowToVariable } from '../../storage/records.ts'
import { stampRow, withTransaction } from '../../storage/transactions.ts'
import { assertCanWrite } from '../../storage/writeRules.ts'
import { settled } from '../settled.ts'
import { timeOfEdit } from '../timeOfEdit.ts'
import { UnreadableError } from '../unreadable.ts'
import { forgetGoneChoices } from './runtimeValues.ts'

class DuplicateVariableNameError extends AppError {
  constructor(name: string) {
    super(409, `A variable named "${name}" already exists`)
  }
}

class VariableChoicesError extends AppError {
  constructor(message: string) {
    super(400, message)
  }
}

/** By name, capital letters before small ones. */
export function getVariables(libraries: Libraries = PERSONAL_LIBRARY_ID): Variable[] {
  return variableRows(libraries).map(rowToVariable)
}

export function getLibraryVariables(libraries: Libraries): LibraryVariable[] {
  return variableRows(libraries).map(rowToLibraryVariable)
}

function variableRows(libraries: Libraries): Row[] {
  const scope = scopeSql(libraries)
  return getDb()
    .prepare(`SELECT * FROM variables WHERE ${scope.sql} ORDER BY name, rowid`)
    .all(...scope.params)
}

/** Null when the library has no such variable. */
export function getVariable(id: string, libraryId = PERSONAL_LIBRARY_ID): Variable | null {
  const row = getDb()
    .prepare('SELECT * FROM variables WHERE id = ? AND workspace_id = ?')
    .get(id, libraryId)
  return row ? rowToVariable(row) : null
}

export function rowToLibraryVariable(row: Row): LibraryVariable {
  return { ...rowToVariable(row), libraryId: String(row.workspace_id) }
}

/**
 * What a text that uses these names is filled from: their variables, and those that stand in the
 * values of these in turn. Only they are decrypted.
 */
export function getVariablesNamed(
  names: readonly string[],
  libraries: Libraries,
): LibraryVariable[] {
  const scope = scopeSql(libraries)
  // The database knows the small letters of A to Z alone: any other name is compared here.
  const read = getDb().prepare(`
    SELECT * FROM variables WHERE ${scope.sql}
      AND (lower(name) ${IN_JSON_IDS} OR name GLOB '*[^ -~]*')
    ORDER BY name, rowid`)
  const found: LibraryVariable[] = []
  const asked = new Set<string>()
  let keys = new Set(names.map(capitalsKey))
  while (keys.size > 0) {
    for (const key of keys) asked.add(key)
    const variables = read
      .all(...scope.params, JSON.stringify([...keys]))
      .filter((row) => keys.has(capitalsKey(String(row.name))))
      .map(rowToLibraryVariable)
    found.push(...variables)
    const inValues = variables.flatMap(({ value }) => extractVariableNames(value))
    keys = new Set(inValues.map(capitalsKey)).difference(asked)
  }
  return found
}

export function createVariable(input: VariableInput, libraryId = PERSONAL_LIBRARY_ID): Variable {
  const db = getDb()
  const name = input.name.trim()
  assertNameIsFree(db, libraryId, name)
  const now = new Date().toISOString()
  const variable: Variable = {
    id: randomUUID(),
    name,
    description: input.description ?? '',
    ...settleChoiceSettings({
      value: input.value,
      runtime: input.runtime ?? false,
      hasDefault: input.hasDefault ?? false,
      hasChoices: input.hasChoices ?? false,
      choices: input.choices ?? [],
      choiceLabels: input.choiceLabels ?? [],
      choicesOnly: input.choicesOnly ?? false,
    }),
    createdAt: now,
    updatedAt: now,
  }
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare(`
      INSERT INTO variables (id, workspace_id, name, value, description, runtime, has_default,
        has_choices, choices, choice_labels, choices_only, created_at, updated_at)
      VALUES (:id, :libraryId, :name, :value, :description, :runtime, :hasDefault,
        :hasChoices, :choices, :choiceLabels, :choicesOnly, :now, :now)`).run({
      ...storedColumns(variable),
      libraryId,
      now,
    })
    stampRow(db, 'variables', variable.id)
  })
  return variable
}

/** Makes variables in another library too, but for names that it has. A damaged one has nothing to give. */
export function copyVariables(ids: readonly string[], libraryId: string) {
  const db = getDb()
  const rows = db
    .prepare(`SELECT * FROM variables WHERE id ${IN_JSON_IDS}`)
    .all(JSON.stringify(ids))
  withTransaction(db, () => {
    for (const variable of rows.map(rowToLibraryVariable)) {
      const { name, unreadable } = variable
      const namesakes = getVariablesNamed([name], libraryId)
      if (unreadable || namesakes.some((other) => readsTheSame(other.name, name))) continue
      createVariable(variable, libraryId)
    }
  })
}

/** Null when the library has no such variable. */
export function updateVariable(
  id: string,
  save: Begun<VariablePatch>,
  libraryId = PERSONAL_LIBRARY_ID,
): Variable | null {
  const db = getDb()
  const stored = getVariable(id, libraryId)
  if (!stored) return null
  if (stored.unreadable) {
    throw new UnreadableError(
      `The value of "${stored.name}" is damaged and can't be read. Delete the variable and create it again.`,
    )
  }
  const patch = settled(save, stored, libraryId)
  const name = patch.name?.trim() ?? stored.name
  // Two computers that come together may each have brought one of the same name: both can be edited.
  if (name !== stored.name) assertNameIsFree(db, libraryId, name, id)
  const variable: Variable = {
    ...stored,
    name,
    description: patch.description ?? stored.description,
    ...settleChoiceSettings({
      value: patch.value ?? stored.value,
      runtime: patch.runtime ?? stored.runtime,
      hasDefault: patch.hasDefault ?? stored.hasDefault,
      hasChoices: patch.hasChoices ?? stored.hasChoices,
      choices: patch.choices ?? stored.choices,
      choiceLabels: patch.choiceLabels ?? labelsAfter(patch, stored),
      choicesOnly: patch.choicesOnly ?? stored.choicesOnly,
    }),
    updatedAt: timeOfEdit(stored.updatedAt),
  }
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare(`
      UPDATE variables SET name = :name, value = :value, description = :description,
        runtime = :runtime, has_default = :hasDefault, has_choices = :hasChoices,
        choices = :choices, choice_labels = :choiceLabels, choices_only = :choicesOnly,
        updated_at = :now
      WHERE id = :id`).run({ ...storedColumns(variable), now: variable.updatedAt })
    stampRow(db, 'variables', id)
    forgetGoneChoices(stored, variable)
  })
  return variable
}

export function deleteVariable(id: string, libraryId = PERSONAL_LIBRARY_ID) {
  const db = getDb()
  if (!getVariable(id, libraryId)) return
  withTransaction(db, () => {
    assertCanWrite(db, libraryId)
    db.prepare('DELETE FROM variables WHERE id = ?').run(id)
  })
}

type Settings = Required<ChoiceSettings> & Pick<Variable, 'choicesOnly'>

/** Cleans the list of choices, and refuses one that its variable can't be asked with. */
function settleChoiceSettings(settings: Settings): Settings {
  const { value, runtime, hasChoices, hasDefault } = settings
  if (settings.choiceLabels.length > settings.choices.length) {
    throw new VariableChoicesError(
      'There are more labels than list values. Give one label for each value, in the same order.',
    )
  }
  const list = normalizeChoiceList(settings.choices, settings.choiceLabels)
  const isChoice = runtime && hasChoices && hasDefault && list.choices.includes(value.trim())
  const settled = { ...settings, ...list, value: isChoice ? value.trim() : value }
  const problem = variableChoicesProblem(settled)
  if (problem !== null) throw new VariableChoicesError(problem)
  return settled
}

/** Values that come without labels keep those that they had before. */
function labelsAfter({ choices }: VariablePatch, stored: Variable): string[] {
  return choices ? relabelChoices(choices, stored) : stored.choiceLabels
}

/** Of two names that read the same, nobody could tell which one fills a text. */
function assertNameIsFree(db: DatabaseSync, libraryId: string, name: string, ownId = '') {
  const others = db
    .prepare('SELECT name FROM variables WHERE workspace_id = ? AND id <> ?')
    .all(libraryId, ownId)
  const key = readingKey(name)
  if (others.some((row) => readingKey(String(row.name)) === key)) {
    throw new DuplicateVariableNameError(name)
  }
}

function storedColumns(variable: Variable) {
  return {
    id: variable.id,
    name: variable.name,
    value: encryptString(variable.value),
    description: variable.description,
    runtime: Number(variable.runtime),
    hasDefault: Number(variable.hasDefault),
    hasChoices: Number(variable.hasChoices),
    choices: encryptString(JSON.stringify(variable.choices)),
    choiceLabels: encryptString(storedChoiceLabels(variable.choiceLabels)),
    choicesOnly: Number(variable.choicesOnly),
  }
}
