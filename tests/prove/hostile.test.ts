import { test } from 'node:test'
import { proveHostile } from './hostile.ts'

test('hostile requests neither break the API nor get more than their tokens give', () =>
  proveHostile(3000))
