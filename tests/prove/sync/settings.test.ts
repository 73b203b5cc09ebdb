/*
 * Proves five random histories, with the seeds 1 to 5.
 */
import { test } from 'node:test'
import { proveSettings } from './settings.ts'

test('what was chosen in the settings of several computers is so on all', () => proveSettings(5))
