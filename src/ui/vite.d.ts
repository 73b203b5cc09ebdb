/// <reference types="vite/client" />

/** The slugs of the guides that are there; the build puts them in. */
declare const WRITTEN_GUIDES: readonly string[]
