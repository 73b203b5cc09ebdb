/**
 * Setting up outside AI apps. Each adds the server through its own way of installing:
 * no AI app's configuration is ever written here.
 */

import { copyFileSync, existsSync, mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { currentOpener, type Opener } from '../../platform/opener.ts'
import { AppError } from '../../shared/errors.ts'
import type {
  AddedMcpClient,
  McpClientId,
  McpClientsOverview,
} from '../../shared/schemas/connectedApps.ts'
import { TEST_DOWNLOADS_DIR_ENV } from '../downloadsFolder.ts'
import { detectClients, regKeyExists } from './installedAiApps.ts'
import {
  buildClaudeCodeCommand,
  buildCursorInstallLink,
  buildServerEntry,
  bundledMcpDir,
} from './mcpServerEntry.ts'

const MCPB_FILE_NAME = 'Brindlewick.mcpb'

/**
 * The Claude Code command is built whatever the detection finds, and it carries the port only
 * where that isn't the default.
 */
export async function getClientsOverview(port: number): Promise<McpClientsOverview> {
  return {
    clients: await detectClients(),
    claudeCodeCommand: buildClaudeCodeCommand(buildServerEntry(port)),
  }
}

/**
 * Any client other than Claude Desktop takes the link path below, so a new client id needs a
 * branch of its own here.
 */
export async function addClient(client: McpClientId, port: number): Promise<AddedMcpClient> {
  const opener = currentOpener()
  if (client === 'claude-desktop') {
    return addToClaudeDesktop({
      bundle: join(bundledMcpDir(), MCPB_FILE_NAME),
      downloads: process.env[TEST_DOWNLOADS_DIR_ENV] || join(homedir(), 'Downloads'),
      canOpenBundles: await canOpenBundles(),
      opener,
    })
  }
  // The link carries the whole server entry, so no file is involved and the returned path is null.
  const opened = await opener.openExternal(buildCursorInstallLink(buildServerEntry(port)))
  if (!opened) throw new AppError(500, 'Nothing on this computer opens Cursor’s install links.')
  return { method: 'opened', path: null }
}

type HandOver = { bundle: string; downloads: string; canOpenBundles: boolean; opener: Opener }

/** Hands the bundle over by way of the Downloads folder, where the person finds it again. */
export async function addToClaudeDesktop({
  bundle,
  downloads,
  canOpenBundles,
  opener,
}: HandOver): Promise<AddedMcpClient> {
  // Checked before anything is made, so a missing bundle leaves no new folder behind.
  if (!existsSync(bundle)) {
    throw new AppError(500, 'The Claude Desktop extension is missing from this installation.')
  }
  const path = join(downloads, MCPB_FILE_NAME)
  mkdirSync(downloads, { recursive: true })
  // Overwrites a bundle left by an earlier try, so the copy matches this installation.
  copyFileSync(bundle, path)
  // When opening reports failure, control falls through to showing the file, so the person still
  // gets the copy.
  if (canOpenBundles && (await opener.openPath(path))) return { method: 'opened', path }
  await opener.showItemInFolder(path)
  return { method: 'shown', path }
}

async function canOpenBundles(): Promise<boolean> {
  // On Windows the key for the file extension tells whether a program has registered for bundles.
  // A Mac always tries to open them, and other systems only show the file.
  if (process.platform === 'win32') return regKeyExists('HKEY_CLASSES_ROOT\\.mcpb')
  return process.platform === 'darwin'
}
