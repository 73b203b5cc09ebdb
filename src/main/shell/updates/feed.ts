/**
 * The feed is a folder on a server with a record for each channel, such as `latest.json`. It
 * names the newest version and, for each system, the archive with the size and digest that a
 * download must have.
 */

import { z } from 'zod'
import { compareAppVersions } from '../../../shared/appVersions.ts'
import { appFetch, readJsonAnswer } from '../../http.ts'

const ANSWER_LIMIT_MS = 30_000

const ArchiveSchema = z.object({
  path: z.string().min(1),
  bytes: z.int().positive(),
  sha256: z.string().regex(/^[0-9a-f]{64}$/),
})

const FeedSchema = z.object({
  version: z.string().regex(/^\d+\.\d+\.\d+([-+].+)?$/),
  archives: z.record(z.string(), ArchiveSchema),
})

export interface Update {
  version: string
  address: string
  bytes: number
  sha256: string
}

/** The newest version of a channel when it is newer than this one and there is one for this system. */
export async function findUpdate(
  feed: string,
  channel: string,
  currentVersion: string,
): Promise<Update | null> {
  const address = `${feed.replace(/\/$/, '')}/${encodeURIComponent(channel)}.json`
  const response = await appFetch(address, { signal: AbortSignal.timeout(ANSWER_LIMIT_MS) })
  if (!response.ok) throw new Error(`The update feed answered with status ${response.status}`)
  const { version, archives } = FeedSchema.parse(await readJsonAnswer(response))
  const archive = archives[`${process.platform}-${process.arch}`]
  if (!archive || compareAppVersions(version, currentVersion) <= 0) return null
  const { path, bytes, sha256 } = archive
  return { version, address: new URL(path, address).href, bytes, sha256 }
}
