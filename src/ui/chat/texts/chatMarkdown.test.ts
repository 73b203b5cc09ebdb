import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { ChatMessage } from '../../../shared/chat/chats.ts'
import { chatToMarkdown } from './chatMarkdown.ts'

test('code that breaks off in one message doesn’t take in the next', () => {
  const message = (role: 'user' | 'assistant', content: string, status = 'complete') =>
    ({ role, content, status, toolCalls: [], createdAt: '' }) as unknown as ChatMessage
  const text = chatToMarkdown({
    title: 'Code',
    messages: [
      message('user', 'Mend it:\n```js\nrun('),
      message('assistant', '~~~~\nrun()', 'stopped'),
      message('user', 'Thanks, ```whole``` now:\n```\nrun()\n```'),
    ],
    exportedAt: new Date(0),
    local: undefined,
  })
  assert.match(text, /run\(\n```\n\n---/)
  assert.match(text, /run\(\)\n~~~~\n\n\*Stopped\.\*/)
  assert.ok(text.endsWith('run()\n```\n'))
})
