import { canonicalJson, isEffectivelyEmpty } from '#shared/documents/index.ts';
import type { ArtifactType } from '#shared/schemas/artifact.ts';
import type { Draft } from './sessions.ts';

function normalize(content: string, type: ArtifactType): string {
  try {
    return canonicalJson(
      JSON.parse(content),
      type === 'spreadsheet' || type === 'slides' ? 'other' : 'blocks',
    );
  } catch {
    return content.replaceAll('\r\n', '\n');
  }
}

/** Every key that is pressed is compared with the same stored text. */
let lastClean: { content: string; type: ArtifactType; normalized: string; isEmpty: boolean } | undefined;

function readClean(content: string, type: ArtifactType) {
  if (lastClean?.content !== content || lastClean.type !== type) {
    const isEmpty = isEffectivelyEmpty(content, type);
    lastClean = { content, type, normalized: normalize(content, type), isEmpty };
  }
  return lastClean;
}

/** None for another spelling of what is stored, and none for an editor that reports nothing for a moment. */
export function makeDraft(input: string, cleanContent: string, type: ArtifactType): Draft {
  if (input === cleanContent) return { kind: 'none' };
  const clean = readClean(cleanContent, type);
  if (normalize(input, type) === clean.normalized) return { kind: 'none' };
  if (!clean.isEmpty && isEffectivelyEmpty(input, type)) return { kind: 'none' };
  return { kind: 'pending', content: input };
}
