/** Which addresses belong to this computer or the network around it, where no site outside may lead. */

import { lookup as dnsLookup, type LookupAddress } from 'node:dns'
import { BlockList, isIP, type LookupFunction } from 'node:net'

const LOCAL = new BlockList()
for (const [network, prefix] of [
  ['0.0.0.0', 8],
  ['10.0.0.0', 8],
  ['100.64.0.0', 10],
  ['127.0.0.0', 8],
  ['169.254.0.0', 16],
  ['172.16.0.0', 12],
  ['192.0.0.0', 24],
  ['192.168.0.0', 16],
  ['198.18.0.0', 15],
  ['224.0.0.0', 3],
] as const) {
  LOCAL.addSubnet(network, prefix)
}
for (const [network, prefix] of [
  ['::', 96],
  ['64:ff9b:1::', 48],
  ['2002::', 16],
  ['fc00::', 7],
  ['fe80::', 9],
  ['ff00::', 8],
] as const) {
  LOCAL.addSubnet(network, prefix, 'ipv6')
}

/** Names that nobody outside can give to a computer of theirs. */
const LOCAL_NAMES = /^[^.]+$|\.(localhost|local|lan|internal|home\.arpa)$/

/** Whether the host of a web address is local by what it is called. */
export function isLocalHost(hostname: string): boolean {
  const host = hostname.replace(/^\[|\]$|\.$/g, '').toLowerCase()
  return isIP(host) ? isLocalAddress(host) : LOCAL_NAMES.test(host)
}

/** Finds only addresses outside: a name may lead anywhere, and elsewhere each time. */
export const lookupOutside: LookupFunction = (hostname, options, callback) => {
  dnsLookup(hostname, { ...options, all: true }, (error, found: LookupAddress[] = []) => {
    const outside = found.filter(({ address }) => !isLocalAddress(address))
    const problem = error ?? (outside.length === 0 ? new Error(`${hostname} is local.`) : null)
    if (problem) callback(problem, [])
    else if (options.all) callback(null, outside)
    else callback(null, outside[0].address, outside[0].family)
  })
}

function isLocalAddress(address: string): boolean {
  return LOCAL.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')
}
