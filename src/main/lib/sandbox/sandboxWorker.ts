/**
 * Runs one piece of code in a JavaScript engine of its own, compiled to WebAssembly. Nothing of this thread is
 * handed in, and only text comes out: there is no object through which the code could reach Node.
 */
import { parentPort, workerData } from 'node:worker_threads';
import {
  newQuickJSWASMModuleFromVariant,
  newVariant,
  type QuickJSContext,
  type QuickJSHandle,
  type QuickJSSyncVariant,
} from 'quickjs-emscripten-core';
import type { SandboxReply, SandboxRequest } from './runInSandbox.ts';

const PAGES_PER_MB = 16;
const MEMORY_MB = 128;
const STACK_BYTES = 512 * 1024;
/** The main thread reads the result in one go. */
const MAX_RESULT_CHARS = 2_000_000;
const MAX_ERROR_CHARS = 2000;

const OUT_OF_MEMORY = `The code needs more than ${MEMORY_MB} MB of memory. Let it work on less data at a time.`;
const TOO_DEEP = 'The code calls itself too deeply. Use a loop instead.';

const { code, args, utilsSource, timeoutMs } = workerData as SandboxRequest;

/** Gives the result as JSON; a failure is thrown as a text. */
const PROGRAM = `(async (code, args) => {
  const { stringify } = JSON;
  const plain = (_, v) => (v instanceof Map ? Object.fromEntries(v) : v instanceof Set ? [...v] : v);
  try {
    const result = await new Function('args', 'utils', code)(JSON.parse(args), ${utilsSource});
    return stringify({ result }, plain);
  } catch (error) {
    throw error instanceof Error || typeof error !== 'object' ? String(error) : stringify(error);
  }
})`;

// The engine's own memory limit misses buffers; a memory that cannot grow misses nothing.
const wasmMemory = new WebAssembly.Memory({ initial: 16 * PAGES_PER_MB, maximum: MEMORY_MB * PAGES_PER_MB });
let isMemorySpent = false;
const grow = wasmMemory.grow.bind(wasmMemory);
wasmMemory.grow = (pages) => {
  isMemorySpent = true;
  const before = grow(pages);
  isMemorySpent = false;
  return before;
};

// The package's types describe its CommonJS form.
const engine = (await import('@jitl/quickjs-wasmfile-release-sync')).default as unknown as QuickJSSyncVariant;
const quickJs = await newQuickJSWASMModuleFromVariant(newVariant(engine, { wasmMemory }));
const deadline = Date.now() + timeoutMs;
let isTimeUp = false;

function failure(text: string): SandboxReply {
  if (isMemorySpent || text.includes('out of memory')) return { ok: false, error: OUT_OF_MEMORY };
  if (isTimeUp) return { ok: false, error: `Execution timed out after ${timeoutMs}ms` };
  if (/stack overflow|call stack size/.test(text)) return { ok: false, error: TOO_DEEP };
  return { ok: false, error: text.slice(0, MAX_ERROR_CHARS) || 'Unknown error' };
}

const textOf = (vm: QuickJSContext, value: QuickJSHandle): string =>
  vm.typeof(value) === 'string' ? vm.getString(value) : '';

/** Frees nothing: the thread ends with its answer. */
function run(): SandboxReply {
  const runtime = quickJs.newRuntime();
  runtime.setMaxStackSize(STACK_BYTES);
  runtime.setInterruptHandler(() => (isTimeUp = Date.now() > deadline));
  const vm = runtime.newContext();
  const program = vm.unwrapResult(vm.evalCode(PROGRAM));
  const promise = vm.unwrapResult(
    vm.callFunction(program, vm.undefined, vm.newString(code), vm.newString(args)),
  );
  runtime.executePendingJobs();

  const state = vm.getPromiseState(promise);
  if (state.type === 'pending') return failure('The code returned a promise that is never settled.');
  if (state.type === 'rejected') return failure(textOf(vm, state.error));
  const json = textOf(vm, state.value);
  if (!json || isTimeUp) return failure('');
  if (json.length <= MAX_RESULT_CHARS) return { ok: true, result: json };
  return { ok: false, error: 'The result is larger than 2 MB. Return a summary or a part of it.' };
}

try {
  parentPort?.postMessage(run());
} catch (error) {
  parentPort?.postMessage(failure(error instanceof Error ? error.message : ''));
}
