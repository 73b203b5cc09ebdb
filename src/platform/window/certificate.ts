/**
 * The certificate of the API that our own window calls: the window's page may only speak TLS.
 * Each start makes a new one and keeps it in memory; the browser trusts its key by fingerprint.
 */

import { createHash, generateKeyPairSync, randomBytes, sign } from 'node:crypto'

export interface Certificate {
  /** Both in PEM form, as `https.createServer` takes them. */
  key: string
  cert: string
  fingerprint: string
}

export function createCertificate(): Certificate {
  const { privateKey, publicKey } = generateKeyPairSync('ec', { namedCurve: 'prime256v1' })
  const publicBytes = publicKey.export({ type: 'spki', format: 'der' })

  const serial = Buffer.concat([Buffer.of(1), randomBytes(8)])
  const name = sequence(element(SET, sequence(COMMON_NAME, element(UTF8_STRING, '127.0.0.1'))))
  const validity = sequence(element(UTC_TIME, '200101000000Z'), element(UTC_TIME, '491231235959Z'))
  const content = sequence(
    element(INTEGER, serial),
    ECDSA_WITH_SHA256,
    name,
    validity,
    name,
    publicBytes,
  )
  const signature = sign('sha256', content, privateKey)
  const whole = sequence(
    content,
    ECDSA_WITH_SHA256,
    element(BIT_STRING, Buffer.of(0), signature), // no unused bits at the end
  )

  return {
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
    cert: `-----BEGIN CERTIFICATE-----\n${whole.toString('base64')}\n-----END CERTIFICATE-----\n`,
    fingerprint: createHash('sha256').update(publicBytes).digest('base64'),
  }
}

// The few kinds of elements that a certificate consists of, by their DER tags.
const INTEGER = 0x02
const BIT_STRING = 0x03
const UTF8_STRING = 0x0c
const UTC_TIME = 0x17
const SEQUENCE = 0x30
const SET = 0x31
const COMMON_NAME = Buffer.from('0603550403', 'hex')
const ECDSA_WITH_SHA256 = Buffer.from('300a06082a8648ce3d040302', 'hex')

function sequence(...parts: Buffer[]) {
  return element(SEQUENCE, ...parts)
}

function element(tag: number, ...parts: (Buffer | string)[]): Buffer {
  const content = Buffer.concat(parts.map((part) => Buffer.from(part as string)))
  const { length } = content
  const size =
    length < 128 ? [length] : length < 256 ? [0x81, length] : [0x82, length >> 8, length & 255]
  return Buffer.concat([Buffer.of(tag, ...size), content])
}
