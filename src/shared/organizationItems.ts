/** What members of an organization share: "doc" is a knowledge document, "document" one of the workspace. */
export const KINDS = ['doc', 'document', 'agent', 'skill', 'workflow'] as const;
export type ItemKind = (typeof KINDS)[number];

/** The kinds that travel as a plugin package, with everything they need. */
export const SEED_TYPE = { agent: 'agent', skill: 'skill', workflow: 'playbook' } as const;

export const isPackageKind = (kind: string): kind is keyof typeof SEED_TYPE => Object.hasOwn(SEED_TYPE, kind);

/** How an item's bytes are to be read. Those of a knowledge document are its text. */
export const DOCUMENT_FORMAT = 'tavrin-document';
export const PACKAGE_FORMAT = 'tavrin-package';
