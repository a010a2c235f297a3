// The type of `tokenizer-library.cjs`.
export function loadTokenizerLibrary(): typeof import('@huggingface/tokenizers');
