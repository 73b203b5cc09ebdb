import { spawn } from 'node:child_process'
import { join, resolve } from 'node:path'
import { root } from './setup.js'

/**
 * Runs one of our TypeScript files on the pinned Node, as if it were this process:
 * it gets the signals and the terminal, and ends when this process is killed.
 */
export function runWithNode(node, file, args) {
  const child = spawn(node, [resolve(root, file), ...args], {
    stdio: ['inherit', 'inherit', 'inherit', 'ipc'],
    env: {
      ...process.env,
      NODE_COMPILE_CACHE: join(root, 'node_modules', '.cache', 'node'),
      // Each shared folder on a drive that has gone keeps one of the threads for files.
      UV_THREADPOOL_SIZE: '16',
    },
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => child.kill(signal))
  }
  child.on('exit', (code) => process.exit(code ?? 1))
}
