import { HTMLElement, HTMLInputElement, parseHTML } from 'linkedom';

// What the block editor asks of a page and this one lacks. Without the first two, every ticked box
// is stored open and every film without its address.
Object.defineProperties(HTMLInputElement.prototype, {
  checked: {
    get(this: Element) {
      return this.hasAttribute('checked');
    },
  },
});
Object.defineProperties(HTMLElement.prototype, {
  src: {
    get(this: Element) {
      return this.getAttribute('src') ?? '';
    },
  },
});

function createDocument(): Document {
  const { document } = parseHTML('<!doctype html><html><head></head><body></body></html>');
  const createTreeWalker = document.createTreeWalker.bind(document);
  return Object.assign(document, {
    // The library's own takes no filter, so line breaks in code would be lost.
    createTreeWalker: (root: Node, shown: number, filter?: { acceptNode: (node: Node) => number }) => {
      const walker = createTreeWalker(root, shown);
      return {
        nextNode() {
          let node = walker.nextNode();
          while (node && filter && filter.acceptNode(node) !== 1) node = walker.nextNode();
          return node;
        },
      };
    },
  });
}

/** An empty page that renders nothing, loads nothing and runs no script. */
export function createHeadlessWindow(): { document: Document; window: unknown } {
  const document = Object.assign(createDocument(), {
    implementation: { createHTMLDocument: createDocument },
  });
  return { document, window: document.defaultView };
}
