/**
 * Stands for the program that serves the local model: started with the same command line, it
 * answers through the stand-in for providers. The "model file" says how it behaves.
 */
import { readFileSync } from 'node:fs'
import { startModelServer } from './modelServer.ts'

const argument = (name: string) => process.argv[process.argv.indexOf(name) + 1] ?? ''
const behaviour = readFileSync(argument('-m'), 'utf8')

if (behaviour.startsWith('prints ')) {
  console.error(behaviour.slice('prints '.length))
  process.exit(1)
}
if (behaviour !== 'silent') {
  await startModelServer({
    port: Number(argument('--port')),
    host: argument('--host'),
    token: process.env.LLAMA_API_KEY ?? '',
    otherwise: () => behaviour,
  })
}
setInterval(() => {}, 1000)
