// Stands in for the document reader and the local AI, which are not built yet: they are never ready.
import type { LocalRecognition } from '../../product-knowledge/import/import-road.ts';
import { NOT_BUILT } from './requests.ts';

const refuse = () => Promise.reject(new Error(NOT_BUILT));

export const unbuiltRecognition: LocalRecognition = {
  documentExtensions: ['pdf', 'doc', 'docx', 'xls', 'xlsx', 'png', 'jpg', 'jpeg', 'webp', 'bmp', 'tif', 'tiff'],
  runtimeDir: '',
  readDocument: refuse,
  extractProducts: refuse,
  runtimeStatus: async () => ({ ready: false, missing: ['图片文字识别', '商品资料整理'], message: NOT_BUILT }),
  setUpRuntime: refuse,
};
