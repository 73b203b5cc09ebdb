import { test } from 'node:test'
import { proveEditor } from './editor.ts'

test('the block editor writes random prompts as it has read them', () => proveEditor(300))
