import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { defineConfig, type Plugin } from 'vite';

const folder = (path: string) => fileURLToPath(new URL(path, import.meta.url));
const outDir = folder('dist/main');

/**
 * Each module goes on naming its own source: migrations, worker threads and programs of their own are found
 * beside it and run as they stand.
 */
const sourceAddresses: Plugin = {
  name: 'source-addresses',
  enforce: 'pre',
  transform: {
    filter: { id: /\/src\/.*\.[jt]s$/, code: 'import.meta.url' },
    handler(code, id) {
      const source = JSON.stringify(relative(outDir, id).replaceAll('\\', '/'));
      return {
        code: code.replaceAll('import.meta.url', `new URL(${source}, import.meta.url).href`),
        map: null,
      };
    },
  },
};

/**
 * Whoever imports `node:http` waits until Node has loaded all that it exports, with `WebSocket` its whole client for
 * the web. Home needs neither servers nor requests, so these load the module when they are called.
 */
const lazyHttp: Plugin = {
  name: 'lazy-http',
  renderChunk: (code) =>
    code.replace(
      /^import \{ (createServer|request)(?: as ([\w$]+))? \} from "(node:https?)";$/gm,
      (_, name: string, local: string | undefined, module: string) =>
        `const ${local ?? name} = (...given) => process.getBuiltinModule("${module}").${name}(...given);`,
    ),
};

/** Joins the main process's modules to a few files, which load three times as fast. */
export default defineConfig({
  plugins: [sourceAddresses, lazyHttp],
  ssr: {
    target: 'node',
    noExternal: [
      /^(@modelcontextprotocol\/sdk|@trpc\/server|ajv|ajv-formats|diff|drizzle-orm|yaml|zod|zod-to-json-schema)(\/|$)/,
      /^(@exodus\/bytes|content-type|croner|entities|eventsource|eventsource-parser|pkce-challenge)(\/|$)/,
    ],
  },
  build: {
    ssr: folder('src/main/main.ts'),
    outDir,
    emptyOutDir: true,
    target: 'node24',
    minify: false,
    copyPublicDir: false,
    rolldownOptions: {
      output: {
        entryFileNames: '[name].js',
        chunkFileNames: '[name].js',
        // One character beyond ASCII makes Node decode a whole file and keep it at twice the size. In a
        // String.raw nothing can be escaped for us, so a pattern there is written with \u2019 and the like.
        comments: false,
        minify: { compress: false, mangle: false, codegen: { removeWhitespace: false, asciiOnly: true } },
      },
    },
  },
});
