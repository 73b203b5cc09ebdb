import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  diagnosePortProblem,
  findListenerPid,
  isPortRefused,
  type PortDeps,
  type PortProblem,
  parseExcludedRanges,
  parseTasklistName,
  portProblemMessage,
} from './portProblem.ts'

const PORT = 31820
const OWN_PID = 77

const NETSTAT = `
Aktive Verbindungen

  Proto  Lokale Adresse         Remoteadresse          Status           PID
  TCP    0.0.0.0:135            0.0.0.0:0              ABHÖREN          1044
  TCP    127.0.0.1:31820        127.0.0.1:50112        HERGESTELLT      2000
  TCP    127.0.0.1:31820        0.0.0.0:0              ABHÖREN          77
  TCP    127.0.0.1:31820        0.0.0.0:0              ABHÖREN          3000
`.replaceAll('\n', '\r\n')

const NETSH = `
Protokoll tcp-Portausschlussbereiche
Startport    Endport
----------    --------
     31800       31819
     31820       31899     *
`

test('reading what the Windows commands print, in any language', () => {
  assert.equal(findListenerPid(NETSTAT, PORT, OWN_PID), 3000)
  assert.equal(findListenerPid(NETSTAT, 1820, OWN_PID), null)
  assert.equal(parseTasklistName('\r\n"Some Tool.EXE","3000","Console","1","9 K"\r\n'), 'Some Tool')
  assert.equal(parseTasklistName('INFO: No tasks are running'), null)
  assert.deepEqual(parseExcludedRanges(NETSH), [
    [31800, 31819],
    [31820, 31899],
  ])
})

type Case = {
  what: string
  platform?: NodeJS.Platform
  /** The answer of the health route; none when nobody answers. */
  health?: string
  commands?: Record<string, string>
  expected: PortProblem
  message: RegExp
}

const PROGRAM = { kind: 'program', name: null } as const
const cases: Case[] = [
  {
    what: 'another copy of ours',
    platform: 'win32',
    health: '{"status":"ok","version":"1.0","instanceId":"other"}',
    commands: { netstat: NETSTAT },
    expected: { kind: 'brindlewick' },
    message: /^Another copy of Brindlewick is already open/,
  },
  {
    what: 'a program that Windows names',
    platform: 'win32',
    health: 'hello',
    commands: { netstat: NETSTAT, tasklist: '"tool.exe","3000"' },
    expected: { kind: 'program', name: 'tool' },
    message: /, tool, is using port 31820, .* Close tool, then open/,
  },
  {
    what: 'Windows itself',
    platform: 'win32',
    commands: { netstat: NETSTAT.replaceAll('3000', '4'), tasklist: '"System","4"' },
    expected: PROGRAM,
    message: /Close that program, or restart .* If it keeps happening, contact \S+@\S+\.$/,
  },
  {
    what: 'a range that Windows keeps',
    platform: 'win32',
    commands: { netsh: NETSH },
    expected: { kind: 'reserved' },
    message: /^Windows has set aside port 31820/,
  },
  { what: 'a program elsewhere', health: 'null', expected: PROGRAM, message: /^Another program/ },
  {
    what: 'nobody who answers',
    expected: { kind: 'unknown' },
    message: /^Brindlewick couldn't open port 31820/,
  },
  {
    what: 'only ourselves',
    health: '{"status":"ok","version":"1.0","instanceId":"own"}',
    expected: { kind: 'unknown' },
    message: /^Brindlewick couldn't open/,
  },
]

for (const { what, platform = 'linux', health, commands = {}, expected, message } of cases) {
  test(`diagnosePortProblem: ${what}`, async () => {
    const deps: PortDeps = {
      platform,
      pid: OWN_PID,
      instanceId: 'own',
      async fetch() {
        if (health === undefined) throw new TypeError('fetch failed')
        return new Response(health)
      },
      runCommand: async (file) => commands[file] ?? '',
    }
    const problem = await diagnosePortProblem(PORT, deps)
    assert.deepEqual(problem, expected)
    assert.match(portProblemMessage(PORT, problem), message)
  })
}

test('a file that may not be read is no refused port', () => {
  const refusals = ['listen', 'open'].map((syscall) =>
    isPortRefused(Object.assign(new Error(), { code: 'EACCES', syscall })),
  )
  assert.deepEqual(refusals, [true, false])
})
