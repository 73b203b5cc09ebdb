/*
 * Measures how fast the API server answers small reads over HTTP, beside a bare server that
 * returns a constant. `readerOf` opens a connection to each of the two and gets a first answer
 * before anything is timed. The jobs it returns go to `report`; then the API's job runs once more
 * by the clock for the rate printed last.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startApiServer } from '../src/main/api/server.ts'
import { getRendererApiToken, initApiToken } from '../src/main/api/tokens.ts'
import { setDataFolder } from '../src/main/dataFolder.ts'
import { closeDb } from '../src/main/storage/database.ts'
import { API_BASE_PATH } from '../src/shared/apiAddress.ts'
import type { Report } from './report.ts'

const REQUESTS = 1000

export async function benchApi(report: Report): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'brindlewick-bench-'))
  setDataFolder(folder)
  initApiToken()
  const { server: api } = await startApiServer(0)
  const constant = createServer((_request, response) => {
    response.setHeader('Content-Type', 'application/json; charset=utf-8').end(CONSTANT)
  })
  constant.listen(0, '127.0.0.1')
  // Until it listens, `address()` is null and `readerOf` has no port to connect to.
  await once(constant, 'listening')

  const [ask, askConstant] = await Promise.all([api, constant].map(readerOf))
  await report(
    `answer ${REQUESTS.toLocaleString('en')} small reads over HTTP`,
    ask,
    askConstant,
    'the same HTTP server answering a constant',
  )
  const startedAt = performance.now()
  await ask()
  // The clock counts milliseconds: 1,000 requests in 50 ms make 20,000 a second.
  const perSecond = (REQUESTS * 1000) / (performance.now() - startedAt)
  console.log(`  that is ${Math.round(perSecond).toLocaleString('en')} requests a second`)

  for (const server of [api, constant]) {
    server.close()
    // The sockets of `readerOf` stay open, and `close` alone doesn't end a connection in use.
    server.closeAllConnections()
  }
  closeDb()
  rmSync(folder, { recursive: true })
}

const CONSTANT = JSON.stringify({ deviceId: 'a'.repeat(32), displayName: 'me', isDefault: true })

/**
 * Sends all requests down one connection at once and counts the answers by their length,
 * so that the time is the server's and not that of a client in the same process.
 */
async function readerOf(server: ReturnType<typeof createServer>): Promise<() => Promise<void>> {
  const socket = connect((server.address() as AddressInfo).port, '127.0.0.1')
  const request = `GET ${API_BASE_PATH}/profile HTTP/1.1\r\nHost: localhost\r\nAuthorization: Bearer ${getRendererApiToken()}\r\n\r\n`

  socket.write(request)
  const [first] = (await once(socket, 'data')) as [Buffer]
  // A refusal has a length too, and would be counted like an answer.
  if (!first.toString().startsWith('HTTP/1.1 200')) throw new Error(first.toString())

  return () =>
    new Promise((resolve) => {
      // Needs answers as long as the first, which must arrive in one piece. If it has 250 bytes,
      // 250,000 are missing; a shorter answer would leave the promise pending.
      let missing = first.length * REQUESTS
      socket.on('data', function count(piece) {
        missing -= piece.length
        if (missing > 0) return
        socket.off('data', count)
        resolve()
      })
      socket.write(request.repeat(REQUESTS))
    })
}
