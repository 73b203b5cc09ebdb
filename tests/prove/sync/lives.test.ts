import { test } from 'node:test'
import { proveLives } from './lives.ts'

test('whatever happens to a team, who belongs in gets in and has the same', () => proveLives(3))
