import { z } from 'zod'
import { pathSegment } from '../../schemas/ids.ts'
import { quoted } from '../cards/names.ts'
import { argumentsOf, givenText } from '../words/arguments.ts'
import { filesToSave, toolFilesSchema } from './handedBack.ts'
import { FULL_ACCESS, LIBRARY_ACCESS_NOTE } from './notes.ts'
import {
  answerOf,
  defineTool,
  idParam,
  inLibrary,
  itemPath,
  libraryIdParam,
  refusal,
  sending,
  textResult,
} from './tool.ts'

const skillMd = z
  .string()
  .describe(
    'The full SKILL.md: the --- front matter with name and description, then the instructions.',
  )

/** Only the first look at a SKILL.md: it may still be refused when it is saved. */
function skillNameIn(skillMd: string): string | null {
  const lines = skillMd.replace(/^\uFEFF/, '').split(/\r?\n/)
  const end = lines[0] === '---' ? lines.indexOf('---', 1) : -1
  const field = lines.slice(1, Math.max(end, 1)).find((line) => line.startsWith('name:'))
  const name = field
    ?.slice('name:'.length)
    .trim()
    .replace(/^(["'])(.*)\1$/, '$2')
  const heading = lines.slice(end + 1).find((line) => /^# +\S/.test(line))
  return name || (heading?.replace(/^# +/, '').trim() ?? null)
}

function skillLine(_input: unknown, result: unknown, done: string): string {
  const name = givenText(argumentsOf(result).name)
  return name === null ? done : `${done} "${name}"`
}

export const skillTools = [
  defineTool({
    name: 'save_skill',
    description: `Save a Skill. Pass the full SKILL.md (the --- front matter with name and description, which says what it does and when to use it, then the instructions) and the supporting files as \`files\`. Use this tool, not create_prompt, to save Skills. A name that breaks the standard is fixed (\`PDF Processing\` is saved as \`pdf-processing\`) and a missing name is taken from the first heading; the result lists what was fixed in \`fixes\` and what to look at in \`warnings\`. A missing description is refused. It goes into the personal library unless \`libraryId\` names another. ${LIBRARY_ACCESS_NOTE} ${FULL_ACCESS}`,
    input: {
      skillMd,
      files: toolFilesSchema
        .optional()
        .describe(
          'Supporting files: each a path with a text (for example references/pricing.md), or a path with the id of a Markdown document of the library to link. Up to 50 files, 1 MB each.',
        ),
      libraryId: libraryIdParam,
      folderId: z.string().nullable().optional(),
      tags: z.array(z.string()).optional(),
    },
    access: 'write',
    card({ skillMd }, { place }) {
      const name = skillNameIn(skillMd)
      return {
        action: `Save a Skill${name ? ` called ${quoted(name)}` : ''}${place}`,
        tells: ['libraryId'],
      }
    },
    line: skillLine,
    async run({ libraryId, ...given }, request) {
      const skill = { ...given, files: await filesToSave(given.files, request) }
      return answerOf(request(inLibrary('/skills', libraryId), sending('POST', skill)))
    },
  }),
  defineTool({
    name: 'update_skill',
    description: `Replace the text of a Skill saved with save_skill: pass the full SKILL.md, made from what get_skill gives. A SKILL.md that was saved to a folder has its variables filled in and lacks the hidden comments: carry over only what was changed there. A new version is recorded. \`files\` replaces its supporting files with exactly that list; leave it out to keep them. Only a Skill written as text can be replaced this way. ${FULL_ACCESS}`,
    input: {
      id: idParam,
      skillMd,
      files: toolFilesSchema
        .optional()
        .describe(
          'The complete list of supporting files the Skill should have. A file not in the list is removed; [] removes them all; left out, the files are kept.',
        ),
    },
    access: 'write',
    card: (_input, { name }) => ({ action: `Replace the text of ${name ?? 'a Skill'}` }),
    line: skillLine,
    async run({ id, skillMd, files }, request) {
      const skill = { skillMd, files: await filesToSave(files, request) }
      return answerOf(request(`/skills/${pathSegment(id)}`, sending('PUT', skill)))
    },
  }),
  defineTool({
    name: 'get_skill',
    description:
      'Get a Skill as its SKILL.md and files, to read or change it: `folderName` (the folder to save it in), `skillMd` (the front matter and instructions exactly as saved, `{{variables}}` not filled in and hidden comments kept), `files` (each `path` and `text`) and `warnings`. To save it to a folder, write these files and, as its SKILL.md, the text of resolve_prompt: there the variables are filled in, and the hidden comments left out.',
    input: { id: idParam },
    access: 'read',
    async run({ id }, request) {
      // Whoever has read its SKILL.md may also change the fields that it is made of.
      await request(itemPath('prompt', id))
      return answerOf(request(`/skills/${pathSegment(id)}`))
    },
  }),
]

/** Only for outside AI apps: chat has nowhere to write a file. */
export const SKILL_ZIP_TOOL = defineTool({
  name: 'get_skill_zip',
  description:
    'Get a Skill as the zip file that Download Skill saves: one folder named after the Skill, holding SKILL.md and its supporting files. The result has `filename` (the name of the zip), `contentBase64` (its bytes as base64: decode it and write the bytes to a file with that name), `sha256` (the SHA-256 of the bytes as hex, to check them after decoding) and `size` (the zip in bytes). The same Skill, unchanged, gives the same bytes every time. The SKILL.md has its variables filled in, except those the person is asked for each time, which stay as `{{name}}`. A Skill with a problem that stops Download Skill is refused with the reason. To read the Skill as text, use get_skill.',
  input: { id: idParam },
  access: 'read',
  async run({ id }, _request, fetchBytes) {
    if (!fetchBytes) {
      return refusal('This tool needs the Brindlewick MCP server to fetch the file.')
    }
    const { bytes, header } = await fetchBytes(`/skills/${pathSegment(id)}/zip`)
    const [, filename] = /filename="([^"]+)"/.exec(header('Content-Disposition') ?? '') ?? []
    const expected = header('X-Content-SHA256')
    if (!filename || !expected) {
      return refusal(
        "Brindlewick's answer had no file name or checksum, so the zip can't be trusted. Update Brindlewick and try again.",
      )
    }
    const sha256 = await sha256Hex(bytes)
    if (sha256 !== expected.toLowerCase()) {
      return refusal(
        'The zip changed on its way from Brindlewick (the checksums differ). Try again.',
      )
    }
    return textResult({ filename, contentBase64: toBase64(bytes), sha256, size: bytes.length })
  },
})

async function sha256Hex(bytes: Uint8Array): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', Uint8Array.from(bytes))
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('')
}

function toBase64(bytes: Uint8Array): string {
  let text = ''
  // As arguments of one call, a large file would be too many.
  for (let at = 0; at < bytes.length; at += 0x8000) {
    text += String.fromCharCode(...bytes.subarray(at, at + 0x8000))
  }
  return btoa(text)
}
