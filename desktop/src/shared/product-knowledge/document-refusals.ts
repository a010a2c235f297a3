// Why the reader refuses a document. A page shows these as they are, because trying the same file again cannot help.

export const DOCUMENT_REFUSALS = {
  unsupportedFormat: '不支持此商品资料格式',
  notOpened: '文件打不开。请先在表格或文档软件里关闭它，云盘文件请先下载到本机，再重新选择',
  fileSize: '商品文档必须是有效文件且不超过 25 MB',
  fileChanged: '读取时原文件发生变化，请重新选择',
  timedOut: '文件读取超时，请拆分文档后重试',
  outOfMemory: '文件无法安全读取，请检查格式或拆分文档',
  unreadable: '文件无法读取，请检查是否损坏、加密或格式不兼容',
  noText: '未读取到文字，请提供清晰图片或可读文档',
  tooMuchText: '提取文字超过 8 万字，请拆分资料后导入',
  tooMuchRecognizedText: '识别文字超过 8 万字，请拆分资料',
  pdfEncrypted: 'PDF 已加密，请先另存为未加密文件',
  officeEncrypted: '文件有打开密码，请先在原软件里取消密码，另存后导入',
  pdfPageCount: 'PDF 超过 40 页，请拆分后导入',
  pdfPageSize: 'PDF 页面尺寸异常',
  wrongExtension: '文件格式与扩展名不一致，请用原软件另存后导入',
  sheetCount: '工作表超过 30 张，请拆分文件',
  cellCount: '表格范围超过 5 万单元格，请删除空白格式区域或拆分文件',
  zipDamaged: '办公文档压缩结构损坏',
  zipEncryptedOrTooLarge: '办公文档加密或解压后超出限制',
  zipImageDamaged: '办公文档图片损坏',
  zipImageSize: '文档内图片超出大小限制',
  imageCount: '图片超过 60 张，请拆分资料后导入',
  legacyImageCount: '内嵌图片超过 60 张，请拆分资料',
  imageBytes: '文档图片总量过大，请拆分资料后导入',
  imagePages: '多页图片请拆分为单页图片或 PDF 后导入',
  imagePixels: '图片超过 2000 万像素，请缩小后导入',
  bmpHeader: 'BMP 图片头损坏，请另存为 PNG 后导入',
  bmpPixels: '图片超过 2000 万像素或尺寸异常',
  bmpSizeMismatch: 'BMP 图片尺寸不一致',
} as const;

/**
 * These texts go into `PDF_PAGE_REFUSAL` unescaped, so an ending with a character such as "(" or
 * "?" would change what the pattern matches. A new ending joins the pattern by itself, since it is
 * built from all the values.
 */
const PDF_PAGE_ENDINGS = {
  content: '无法完整读取，可能有损坏或超限图片，请重新另存 PDF 后导入',
  picture: '图片无法完整读取，请重新另存后导入',
} as const;

/**
 * The page number stands inside the text, so these refusals cannot be fixed entries of the table
 * above. ('picture', 7) gives "PDF 第 7 页图片无法完整读取，请重新另存后导入". The pattern below takes one or two
 * digits, so page 100 would not match it.
 */
export const pdfPageRefusal = (failed: keyof typeof PDF_PAGE_ENDINGS, pageNumber: number) =>
  `PDF 第 ${pageNumber} 页${PDF_PAGE_ENDINGS[failed]}`;

/** Matches exactly the texts of `pdfPageRefusal`. */
export const PDF_PAGE_REFUSAL = new RegExp(`^PDF 第 \\d{1,2} 页(?:${Object.values(PDF_PAGE_ENDINGS).join('|')})$`);
