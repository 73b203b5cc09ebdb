import { DEFAULT_API_PORT } from '../../shared/apiAddress.ts'

export const API_PORT_ENV = 'BRINDLEWICK_API_PORT'

export function resolveApiPort(env: NodeJS.ProcessEnv = process.env): number {
  const port = Number(env[API_PORT_ENV] || Number.NaN)
  return Number.isInteger(port) && port > 0 && port < 65536 ? port : DEFAULT_API_PORT
}

/** Whether a server could not listen because the port is taken or forbidden. */
export function isPortRefused(error: unknown): boolean {
  const { code, syscall } = (error ?? {}) as NodeJS.ErrnoException
  // A file that may not be read fails with the same code.
  return syscall === 'listen' && (code === 'EADDRINUSE' || code === 'EACCES')
}
