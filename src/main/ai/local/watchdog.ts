// A process of its own between Brindlewick and the local model's server: whatever becomes of the
// back end, even a kill, no server stays behind, and it ends as soon as its server does.

import { spawn } from 'node:child_process'

type Job = { parentPid: number; command: string; args: string[] }

const CHECK_PARENT_MS = 2000

const { parentPid, command, args }: Job = JSON.parse(process.argv[2] ?? '')
const server = spawn(command, args, { stdio: ['ignore', 'inherit', 'inherit'], windowsHide: true })

server.on('spawn', () => tell({ type: 'spawned', pid: server.pid }))
server.on('error', (error: NodeJS.ErrnoException) => {
  tell({ type: 'spawn-error', code: error.code })
  leave()
})
server.on('exit', (code) => {
  tell({ type: 'exit', code })
  leave()
})

process.on('message', (message) => {
  if ((message as { type?: unknown }).type === 'stop') endServer()
})
// Comes too when the back end was killed.
process.on('disconnect', endServer)
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, endServer)
setInterval(() => {
  try {
    process.kill(parentPid, 0)
  } catch {
    endServer()
  }
}, CHECK_PARENT_MS).unref()

function endServer() {
  server.kill(process.platform === 'darwin' ? 'SIGKILL' : 'SIGTERM')
  // One that doesn't listen gets no second word.
  setTimeout(() => server.kill('SIGKILL'), CHECK_PARENT_MS).unref()
}

function tell(message: object) {
  // The back end may have gone since: nobody hears it, and this must go on to end the server.
  if (process.connected) process.send?.(message, undefined, undefined, () => {})
}

function leave() {
  // Let the last message out first.
  if (process.connected) process.disconnect?.()
  process.exitCode = 0
}
