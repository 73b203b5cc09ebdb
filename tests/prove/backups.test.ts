// Needs a process of its own: the library's hosts are set for the whole program.
import { test } from 'node:test'
import { proveKilledBackups } from './backups.ts'

test('a program killed while it backs up or restores loses nothing', () => proveKilledBackups(3))
