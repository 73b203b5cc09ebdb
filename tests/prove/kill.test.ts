import { test } from 'node:test'
import { proveKills } from './kill.ts'

test('a program that is killed keeps every answered save, and no half of one', () => proveKills(3))
