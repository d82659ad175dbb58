import { extractDocx } from '../reading/extractDocx.ts';
import { openPackage, packPackage, partText } from '../office/officePackage.ts';
import { parseXml, serializeXml } from '../office/xmlTree.ts';
import { Refusal } from '../refusals.ts';
import type { PatchAnswer } from './patchDocx.ts';
import type { ReplaceTextOp } from './replaceOps.ts';
import { AmbiguousMatchError, applyReplaceTextToTree } from './replaceText.ts';

/** Word on the web names its main part document2.xml. */
const BODY = /^word\/document\d*\.xml$/;
const HEADER_OR_FOOTER = /^word\/(?:header|footer)\d*\.xml$/;

/** A Word file with the operations applied in order, or why one of them cannot be. Other parts stay byte for byte. */
export async function patchPackage(bytes: Buffer, ops: ReplaceTextOp[]): Promise<PatchAnswer> {
  const archive = openPackage(bytes);
  const parts = [...archive.keys()]
    .filter((name) => BODY.test(name) || HEADER_OR_FOOTER.test(name))
    .map((name) => ({
      name,
      scope: BODY.test(name) ? 'body' : 'headers_footers',
      tree: parseXml(partText(archive, name) ?? ''),
      replacements: 0,
    }));
  if (!parts.some((part) => part.scope === 'body')) throw new Refusal('damaged');

  const replacements: number[] = [];
  for (const op of ops) {
    let count = 0;
    for (const part of parts.filter(({ scope }) => op.scope === 'all' || op.scope === scope)) {
      try {
        const replaced = applyReplaceTextToTree(part.tree, op);
        part.replacements += replaced;
        count += replaced;
      } catch (error) {
        if (error instanceof AmbiguousMatchError) return { failure: error.message };
        throw error;
      }
    }
    if (count === 0) return { failure: `not found: "${op.find}"` };
    replacements.push(count);
  }

  for (const { name, tree } of parts.filter((part) => part.replacements > 0)) {
    archive.set(name, Buffer.from(serializeXml(tree)));
  }
  const patched = Buffer.from(packPackage(archive));
  // Also the proof that the new file can be read, before it takes the old one's place.
  const { content } = await extractDocx(patched);
  return { bytes: patched, content, replacements };
}
