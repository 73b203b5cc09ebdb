/**
 * Each kind of client has a token of its own. The window's lives in memory for one
 * launch; the other two stand in files of the data folder until they are regenerated.
 */

import { randomBytes, timingSafeEqual } from 'node:crypto'
import * as fs from 'node:fs'
import { join } from 'node:path'
import { API_TOKEN_FILE } from '../../shared/apiAddress.ts'
import { dataFolder } from '../dataFolder.ts'
import type { ApiClientKind } from '../storage/requestContext.ts'

export const EXTENSION_TOKEN_FILE = 'extension-token.txt'
const TOKEN_BYTES = 32

const tokens = new Map<ApiClientKind, string>()

/** Reads or makes the tokens that aren't there yet. */
export function initApiToken() {
  if (!tokens.has('mcp')) tokens.set('mcp', loadOrCreateToken(API_TOKEN_FILE))
  if (!tokens.has('extension')) tokens.set('extension', loadOrCreateToken(EXTENSION_TOKEN_FILE))
  if (!tokens.has('renderer')) tokens.set('renderer', generateToken())
}

export const getExternalApiToken = () => tokenOf('mcp')
export const getExtensionApiToken = () => tokenOf('extension')
export const getRendererApiToken = () => tokenOf('renderer')

export const regenerateExternalApiToken = () => regenerate('mcp', API_TOKEN_FILE)
export const regenerateExtensionApiToken = () => regenerate('extension', EXTENSION_TOKEN_FILE)

export function classifyApiToken(provided: string): ApiClientKind | null {
  const kinds: ApiClientKind[] = ['renderer', 'extension', 'mcp']
  return kinds.find((kind) => tokenMatches(provided, tokenOf(kind))) ?? null
}

export type ExternalClientKind = Exclude<ApiClientKind, 'renderer'>

export function isExternalClient(client: ApiClientKind): client is ExternalClientKind {
  return client !== 'renderer'
}

export function loadOrCreateToken(file: string): string {
  const path = join(dataFolder(), file)
  const stored = fs.existsSync(path) ? fs.readFileSync(path, 'utf8').trim() : ''
  if (stored !== '') return stored
  const token = generateToken()
  writeTokenFile(file, token)
  return token
}

/**
 * Writes a small file that only its owner may read, and reads it back: a sandboxed
 * installation can redirect writes to another place without a word.
 */
export function writeAndVerify(path: string, value: string) {
  const file = fs.openSync(path, 'w', 0o600)
  try {
    restrictToOwner(file)
    fs.writeFileSync(file, value)
    fs.fsyncSync(file)
  } finally {
    fs.closeSync(file)
  }
  const found = fs.readFileSync(path, 'utf8').trim()
  if (found !== value) {
    throw new Error(
      `API token write/read mismatch at ${path}: wrote ${value.length} chars, read back ${found.length}. This usually means the OS is redirecting the write to a shadow location (UWP/MSIX sandbox virtualization, antivirus). Confirm pinRealUserDataPath ran before initApiToken.`,
    )
  }
}

function generateToken(): string {
  return randomBytes(TOKEN_BYTES).toString('hex')
}

function writeTokenFile(file: string, value: string) {
  writeAndVerify(join(dataFolder(), file), value)
}

function restrictToOwner(file: number) {
  try {
    fs.fchmodSync(file, 0o600)
  } catch {
    // Some file systems know no owners; the token still has to be written there.
  }
}

function tokenOf(kind: ApiClientKind): string {
  const token = tokens.get(kind)
  if (token === undefined) throw new Error('API token not initialized. Call initApiToken() first.')
  return token
}

function regenerate(kind: ApiClientKind, file: string): string {
  const token = generateToken()
  writeTokenFile(file, token)
  tokens.set(kind, token)
  return token
}

function tokenMatches(provided: string, stored: string): boolean {
  const [a, b] = [Buffer.from(provided), Buffer.from(stored)]
  return a.length === b.length && a.length > 0 && timingSafeEqual(a, b)
}
