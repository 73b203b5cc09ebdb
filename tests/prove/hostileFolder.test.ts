// Needs a process of its own: it fills several data folders, and a lot of memory.

import { test } from 'node:test'
import { proveHostileFolder } from './hostileFolder.ts'

test('whatever lies in a shared folder, its members’ programs answer and share their work', async () => {
  await proveHostileFolder(10, 2)
})
