/*
 * Exports a library's variables with their values and choices decrypted into plain members, and
 * stores imported ones encrypted again. On import, names decide what comes in: one that is already
 * taken is skipped and counted, never overwritten. The choices and flags of the rest are settled
 * together before they are stored.
 */
import { textsOf } from '../../../shared/json/textsOf.ts'
import {
  parseStoredChoiceList,
  settleVariableChoices,
  storedChoiceLabels,
} from '../../../shared/text/choices.ts'
import { readingKey } from '../../../shared/text/readingKey.ts'
import { encryptString } from '../../storage/encryption.ts'
import { insertRow } from '../../storage/rows.ts'
import { assertId, assertMembers, textOrNone, timeOf } from './fields.ts'
import { type BundleKind, readStored } from './kind.ts'

export const variables: BundleKind = {
  list: 'variables',
  thing: 'variable',
  table: 'variables',
  ids: 'SELECT rowid AS number FROM variables WHERE workspace_id = :library ORDER BY name, rowid',
  // The flags are stored as numbers, and only 1 counts as true. The choices and their labels lie
  // in separate columns and are parsed together; labels that are null are read as an empty text.
  entry: (row, target) => ({
    id: row.id,
    name: row.name,
    value: readStored(row.value, target),
    description: row.description,
    runtime: row.runtime === 1,
    hasDefault: row.has_default === 1,
    hasChoices: row.has_choices === 1,
    ...parseStoredChoiceList(
      readStored(row.choices, target),
      readStored(row.choice_labels ?? '', target),
    ),
    choicesOnly: row.choices_only === 1,
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  }),
  check: (_bundle, source) => (variable) => {
    assertId(variable.id, 'variable id', source)
    const texts = ['name', 'value']
    assertMembers(variable, 'variable', { texts, times: ['createdAt', 'updatedAt'] })
  },
  texts: [],
  insert({ db, library, bundle, ids, summary, variableNames }) {
    // Of two that only read the same, each fills the texts that spell it so: both come back.
    const own = new Set<string>()
    for (const variable of bundle.variables) {
      const name = String(variable.name)
      // Two tests of different strictness: names in `variableNames` are compared by reading key,
      // those within the bundle only by lower case. With "Tone" and "tone" in one bundle, the
      // first is stored and the second skipped.
      if (variableNames.has(readingKey(name)) || own.has(name.toLowerCase())) {
        summary.variablesSkipped++
        continue
      }
      own.add(name.toLowerCase())
      // Value, flags and choices go in together and the settled results are what is stored, so
      // don't write the bundle's own members in their place. `choicesOnly` isn't part of this and
      // is taken straight from the entry.
      const settled = settleVariableChoices({
        value: String(variable.value),
        runtime: variable.runtime === true,
        hasDefault: variable.hasDefault === true,
        hasChoices: variable.hasChoices === true,
        choices: textsOf(variable.choices),
        choiceLabels: textsOf(variable.choiceLabels),
      })
      insertRow(db, 'variables', {
        id: ids.store('variables', variable.id),
        workspace_id: library.id,
        name,
        value: encryptString(settled.value),
        description: textOrNone(variable.description) ?? '',
        runtime: Number(settled.runtime),
        has_default: Number(settled.hasDefault),
        has_choices: Number(settled.hasChoices),
        choices: encryptString(JSON.stringify(settled.choices)),
        choice_labels: encryptString(storedChoiceLabels(settled.choiceLabels)),
        choices_only: Number(variable.choicesOnly === true),
        created_at: timeOf(variable.createdAt),
        updated_at: timeOf(variable.updatedAt),
      })
      summary.variables++
    }
  },
}
