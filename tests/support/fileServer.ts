/** A server of files with ranges and validators, which fails as it is told. */
import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/** What one request meets in place of a good answer. */
export type Fault =
  | { dropAfter: number }
  | { status: number }
  | { ignoresRange: true }
  | { stalls: true }
  | { stallsAfter: number }
  | { spoils: true }

export type FileServer = {
  url: string
  files: Map<string, Buffer | object>
  /** Of the requests for bytes, in their order. */
  requests: { path: string; range: string | undefined }[]
  /** For the requests to come, in order; null for a good answer. */
  faults: (Fault | null)[]
  etag: string
  close(): Promise<void>
}

export async function startFileServer(): Promise<FileServer> {
  const server = createServer((request, response) => answer(request, response))
  server.listen(0, '127.0.0.1')
  await once(server, 'listening')
  const served: FileServer = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    files: new Map(),
    requests: [],
    faults: [],
    etag: '"1"',
    async close() {
      server.close()
      server.closeAllConnections()
      await once(server, 'close')
    },
  }
  return served

  function answer(request: IncomingMessage, response: ServerResponse) {
    const path = (request.url ?? '').slice(1)
    const file = served.files.get(path)
    if (!file) return response.writeHead(404).end()
    if (!Buffer.isBuffer(file)) return response.end(JSON.stringify(file))

    served.requests.push({ path, range: request.headers.range })
    const fault = served.faults.shift()
    if (fault && 'status' in fault) return response.writeHead(fault.status).end()
    if (fault && 'stalls' in fault) return
    const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.range ?? '') ?? []
    const validator = request.headers['if-range']
    const isRange =
      from !== undefined &&
      !(fault && 'ignoresRange' in fault) &&
      (validator === undefined || validator === served.etag)
    const start = isRange ? Number(from) : 0
    if (start >= file.length) return response.writeHead(416).end()
    const end = isRange && to ? Number(to) + 1 : file.length
    const bytes = Buffer.from(file.subarray(start, end))
    if (fault && 'spoils' in fault) bytes[0] = (bytes[0] ?? 0) ^ 1
    response.writeHead(isRange ? 206 : 200, {
      ETag: served.etag,
      'Content-Length': bytes.length,
      ...(isRange && { 'Content-Range': `bytes ${start}-${end - 1}/${file.length}` }),
    })
    if (fault && 'stallsAfter' in fault) {
      response.write(bytes.subarray(0, fault.stallsAfter))
      return
    }
    if (!(fault && 'dropAfter' in fault)) return response.end(bytes)
    response.write(bytes.subarray(0, fault.dropAfter), () => {
      // What was written has to be read before the line is cut.
      setTimeout(() => response.destroy(), 150)
    })
  }
}
