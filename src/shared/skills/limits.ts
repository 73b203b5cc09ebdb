/** Characters are Unicode code points; sizes are bytes of the text in UTF-8. */

/** The main file of a Skill, made from the Skill itself. */
export const SKILL_FILE_NAME = 'SKILL.md'

export const SKILL_NAME_MAX = 64
export const SKILL_DESCRIPTION_LIMIT = 1024
/** A longer one can be saved while it is mended, up to what other computers take. */
export const SKILL_DESCRIPTION_STORED_MAX = 50_000
export const SKILL_COMPATIBILITY_MAX = 500
export const SKILL_LICENSE_MAX = 200
export const SKILL_ALLOWED_TOOLS_MAX = 1000
export const SKILL_METADATA_MAX_ENTRIES = 20
export const SKILL_METADATA_KEY_MAX = 64
export const SKILL_METADATA_VALUE_MAX = 1024
export const SKILL_FRONT_MATTER_MAX = 20_000
/** Longer Skills work, but get a note. */
export const SKILL_LINE_NOTE_AT = 500

export const SKILL_PATH_MAX = 200
/** Folders and the file name together. */
export const SKILL_PATH_SEGMENTS_MAX = 5
export const SKILL_FILE_MAX_BYTES = 1_048_576
export const SKILL_FILES_MAX = 50
const SKILL_FILES_TOTAL_MAX_BYTES = 10_485_760

export const DEFAULT_FILE_LIMITS = {
  fileMaxBytes: SKILL_FILE_MAX_BYTES,
  filesMax: SKILL_FILES_MAX,
  totalMaxBytes: SKILL_FILES_TOTAL_MAX_BYTES,
}

export const FILE_LIMITS_MESSAGE = 'Files can be up to 1 MB each, 50 files and 10 MB in all.'
