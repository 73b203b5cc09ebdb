import { test } from 'node:test'
import { proveCards } from './cards.ts'

test('nothing changes that the person couldn’t read on the card', () => proveCards(100))
