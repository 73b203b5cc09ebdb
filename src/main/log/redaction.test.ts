import assert from 'node:assert/strict'
import { test } from 'node:test'
import { SUPPORT_EMAIL } from '../../shared/addresses.ts'
import { type RedactionInput, redactText } from './redaction.ts'

const UUID = '3b241101-e2bb-4255-8caf-4136c566a962'

const cases: [what: string, text: string, expected: string, input?: RedactionInput][] = [
  [
    'a secret, but not in other letter case',
    'got abc-12, ABC-12',
    'got [removed], ABC-12',
    { secrets: ['abc-12'] },
  ],
  ['no secret below six characters', 'got ab-12', 'got ab-12', { secrets: ['ab-12'] }],
  [
    'the home folder in every spelling',
    String.raw`C:\Users\Ann\x c:/users/ann/x "C:\\Users\\Ann\\x"`,
    String.raw`~\x ~/x "~\\x"`,
    { homeDirs: ['C:\\Users\\Ann\\'] },
  ],
  ['no root folder', '/usr/bin', '/usr/bin', { homeDirs: ['/'] }],
  [
    'other user folders',
    String.raw`/Users/Shared/a /Users/SharedFiles/x /home/bo/x D:\Users\Bo\x`,
    String.raw`/Users/Shared/a /Users/[user]/x /home/[user]/x D:\Users\[user]\x`,
  ],
  [
    'the telling parts of an address',
    'see https://ann:pw@host.example:81/a/b?key=1#top.',
    'see https://[removed]@host.example:81/a/b?[removed]#[removed]',
  ],
  [
    'a credential, not its scheme',
    'Authorization: Bearer abcdefghij0123456789',
    'Authorization: Bearer [removed]',
  ],
  [
    'named secrets',
    'password=hunter2, "api_key": "x1"',
    'password=[removed], "api_key": "[removed]"',
  ],
  ['keys by their shape', `sk-${'a'.repeat(16)} gsk_${'b'.repeat(20)}`, '[removed] [removed]'],
  ['ids', `computer ${UUID} left`, 'computer [removed] left'],
  ['no long word without a digit', 'a'.repeat(40), 'a'.repeat(40)],
  [
    'e-mail addresses but ours',
    `bo.x@mail.example.org ${SUPPORT_EMAIL}`,
    `[email removed] ${SUPPORT_EMAIL}`,
  ],
  [
    'whole names, the longest first',
    'Ann said: Annual, ANN, Émile2, Émile. Ann Lee, Al',
    '[name removed] said: Annual, [name removed], Émile2, [name removed]. [name removed], Al',
    { names: ['Ann', 'émile', ' Ann Lee ', 'Al'] },
  ],
  ['names that look like patterns', 'a (b) c', 'a [name removed] c', { names: ['(b)'] }],
]
for (const [what, text, expected, input = {}] of cases) {
  test(`redactText removes ${what}`, () => assert.equal(redactText(text, input), expected))
}

test('redactText keeps up with a long text that looks like the start of everything', () => {
  const text = 'a.'.repeat(200_000)
  const before = process.threadCpuUsage()
  assert.equal(redactText(text, {}), text)
  const { user } = process.threadCpuUsage(before)
  assert.ok(user < 2_000_000, `${user} µs of work, however busy the computer is`)
})
