/**
 * Every schema version, in order. A step first adds the tables, columns and indexes that
 * the schema lists under its version; what else it does stands here. Every step is safe on
 * a file that holds its changes already. A released step is never changed: add another.
 */

import type { DatabaseSync } from 'node:sqlite'
import { migrateContentEncryption } from '../encryptExisting.ts'
import { extendSchema } from '../schema/extendSchema.ts'
import { installFileListChanges, installListChanges } from '../schema/listChanges.ts'
import {
  captureFavorites,
  captureFileVersions,
  captureItems,
  captureItemVersions,
  capturePreferences,
  captureRatings,
  captureUpdates,
  MIGRATION_27_PREFERENCE_KEYS,
  MIGRATION_36_PREFERENCE_KEYS,
  MIGRATION_40_PREFERENCE_KEYS,
  MIGRATION_41_PREFERENCE_KEYS,
} from '../schema/syncCapture.ts'
import {
  createPersonalLibrary,
  fillCategories,
  migrateBlockReferences,
  migrateOrphans,
  migrateSettingsKeys,
} from './dataSteps.ts'

/**
 * The runner calls `up` inside a transaction and then stores `version` as the file's user_version,
 * so `up` itself neither commits nor sets the version.
 */
export type Migration = {
  version: number
  name: string
  /** `latest` is the version that the steps after it lead to. */
  up: (db: DatabaseSync, latest: number) => void
}

/**
 * Versions run from 1 without gaps, so the length of the list is also the latest version, and its
 * first n entries lead to version n. A new step goes at the end with the next number. The steps
 * for preferences each pass the key list named after their own version, so keys added later belong
 * in a new list with a new step.
 */
export const MIGRATIONS: readonly Migration[] = [
  step(1, 'base-schema'),
  step(2, 'internal-prefix-settings-keys', migrateSettingsKeys),
  step(3, 'content-encryption', migrateContentEncryption),
  step(4, 'orphans-and-version-backfill', migrateOrphans),
  step(5, 'block-scoped-to-prompt'),
  step(6, 'block-refs-with-includes', migrateBlockReferences),
  step(7, 'prompt-version-embedded-blocks'),
  step(8, 'ai-runs'),
  step(9, 'version-ai-assist-marker'),
  step(10, 'libraries', createPersonalLibrary),
  step(11, 'sync-state'),
  step(12, 'sync-outbox', captureFirstItems),
  step(13, 'device-name'),
  step(14, 'sync-names-and-early-ratings'),
  step(15, 'sync-refused-live'),
  step(16, 'sync-reemit'),
  step(17, 'sync-refused-refs'),
  step(18, 'deleted-libraries'),
  step(19, 'runtime-variables', (db) => captureUpdates(db, 'variables', 19)),
  step(20, 'runtime-variable-history'),
  step(21, 'prompt-format', (db) => captureUpdates(db, 'prompts', 21)),
  step(22, 'chats'),
  step(23, 'web-history'),
  step(24, 'chat-summaries'),
  step(25, 'chat-tools'),
  step(26, 'variable-choices', (db) => captureUpdates(db, 'variables', 26)),
  step(27, 'synced-preferences', (db) => capturePreferences(db, MIGRATION_27_PREFERENCE_KEYS)),
  step(28, 'sync-mirror', (db) => {
    // Favorites and item versions are captured from this step on; captureFirstItems in step 12
    // covers neither.
    captureFavorites(db)
    captureItemVersions(db)
  }),
  step(29, 'sync-early-places'),
  step(30, 'ai-run-cache-tokens'),
  step(31, 'list-changes', installListChanges),
  step(32, 'chat-loaded-tools'),
  step(33, 'prompt-skill', (db) => {
    // Step 31 has called installListChanges already, so every library that comes through here
    // calls it a second time, and it has to bear that.
    captureUpdates(db, 'prompts', 33)
    installListChanges(db)
  }),
  step(34, 'skill-files', installFileListChanges),
  step(35, 'skill-files-sync', (db) => {
    // prompt_files is not among the tables that captureFirstItems goes through, so it gets its own
    // capture here, under its own version number.
    captureItems(db, 'prompt_files', 35)
    captureFileVersions(db)
  }),
  step(36, 'home-exclude-packs-sync', (db) => capturePreferences(db, MIGRATION_36_PREFERENCE_KEYS)),
  step(37, 'sync-app-versions'),
  step(38, 'variable-choice-labels', (db) => captureUpdates(db, 'variables', 38)),
  step(39, 'prompt-sets', (db) => captureUpdates(db, 'prompts', 39)),
  step(40, 'quick-launch-layout-sync', (db) =>
    capturePreferences(db, MIGRATION_40_PREFERENCE_KEYS),
  ),
  step(41, 'prompt-set-step-defaults-sync', (db) =>
    capturePreferences(db, MIGRATION_41_PREFERENCE_KEYS),
  ),
  step(42, 'prompt-category', (db) => {
    // The categories are filled before captureUpdates is called for version 42, so the fill itself
    // runs with only what the earlier steps have set up.
    fillCategories(db)
    captureUpdates(db, 'prompts', 42)
  }),
]

/**
 * Builds an entry of the list. Steps without `more` do nothing but extend the schema.
 */
function step(version: number, name: string, more?: (db: DatabaseSync) => void): Migration {
  return {
    version,
    name,
    up(db, latest) {
      // Comes before `more`, which may write to the tables and columns that this same version
      // adds. `latest` is passed on here only; `more` gets the database alone.
      extendSchema(db, version, latest)
      more?.(db)
    },
  }
}

function captureFirstItems(db: DatabaseSync) {
  // The guard has a single row, which starts with applying at 0. OR IGNORE leaves a row that is
  // there already untouched.
  db.exec('INSERT OR IGNORE INTO sync_guard (singleton, applying) VALUES (1, 0)')
  // `as const` keeps the names as literal types instead of plain strings, so a misspelled table
  // can be caught by the type check of captureItems.
  for (const table of [
    'blocks',
    'prompts',
    'folders',
    'variables',
    'notes',
    'expected_outputs',
  ] as const) {
    // The 12 is the version of the step that calls this function; the two numbers belong together.
    captureItems(db, table, 12)
  }
  captureRatings(db)
}
