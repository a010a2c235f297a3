/** The failure of a read or a preparation that was cancelled. Callers know it by its name. */
export const cancellation = () => Object.assign(new Error('商品资料识别已取消'), { name: 'AbortError' });
