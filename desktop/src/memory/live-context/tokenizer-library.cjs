// Loads the tokenizer's library at its first use, so that a start without the context memory does not pay for it.
// This file is CommonJS because only `require` loads on demand and synchronously, from sources and in the bundle alike.
exports.loadTokenizerLibrary = () => require('@huggingface/tokenizers');
