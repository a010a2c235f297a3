// What the viewers of one sale write, each comment with its Chinese meaning.

export const SALE_COMMENTS: readonly (readonly [comment: string, chinese: string])[] = `
  Xin chào shop = 店家你好 | giá bao nhiêu? = 多少钱？ | hello from London = 来自伦敦的问候 | what color do you have = 你们有什么颜色
  สวัสดีค่ะ = 你好 | ราคาเท่าไหร่ = 价格是多少 | berapa harganya kak = 姐姐，多少钱 | love this jacket = 很喜欢这件外套
  how much is shipping = 运费是多少 | còn hàng không? = 还有货吗？ | かわいい！ = 好可爱！ | サイズ表はありますか = 有尺码表吗
  magkano po ito = 这个多少钱 | 가격 얼마예요 = 价格是多少 | first time here = 第一次来 | what material is it = 这是什么材质
  ส่งฟรีไหม = 包邮吗 | kapan dikirim = 什么时候发货 | đẹp quá = 太漂亮了 | how can i order = 怎么下单
  сколько стоит = 多少钱 | any discount today = 今天有折扣吗 | 예뻐요 = 真漂亮 | macam mana nak beli = 要怎么买
  what size should I get = 我该选什么尺码 | كم السعر = 价格是多少 | show the back please = 请展示一下背面 | sản xuất ở đâu? = 在哪里生产的？
  wo kaufen = 在哪里买 | มีของไหม = 有货吗 | can I return it = 可以退货吗 | どこで買えるの = 在哪里能买到
  कितने का है = 这个多少钱 | ordered two = 已经买了两件 | combien = 多少钱 | ukuran apa yang tersedia = 有哪些尺码
  is it in stock = 有现货吗 | как заказать = 怎么下单 | cảm ơn shop = 谢谢店家 | see you tomorrow = 明天见`
  .trim()
  .split(/\s*[|\n]\s*/)
  .map((pair) => pair.split(' = ') as [string, string]);
