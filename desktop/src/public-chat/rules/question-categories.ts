// The questions that viewers ask again and again, with the phrases that tell them apart in the viewers' languages.
import type { PublicChatAnswerId } from '../../shared/public-chat/public-chat-settings.ts';

export interface PublicChatCategory {
  readonly id: PublicChatAnswerId;
  readonly label: string;
  readonly keywords: readonly string[];
}

const category = (id: PublicChatAnswerId, label: string, phrases: string): PublicChatCategory => ({
  id,
  label,
  keywords: phrases.split(/,\s+/),
});

export const PUBLIC_CHAT_CATEGORIES: readonly PublicChatCategory[] = [
  category(
    'product',
    '产品名称',
    `产品叫什么, 商品叫什么, 产品名称, 商品名称, what is this product, what is it called, product name`,
  ),
  category('model', '型号', `什么型号, 型号是什么, 产品型号, 商品型号, what model, which model, model number`),
  category('color', '颜色', `什么颜色, 有哪些颜色, 颜色有哪些, 可选颜色, what color, which color, available colors`),
  category(
    'order',
    '如何下单',
    `怎么买, 如何购买, 怎么下单, 购买链接, 商品链接, how to order, how can i order, where to buy,
    where can i buy, buy link, order link, mua thế nào, đặt hàng thế nào, mua ở đâu,
    cách đặt hàng, สั่งซื้อยังไง, ซื้อยังไง, สั่งที่ไหน, cara pesan, cara beli,
    beli dimana, macam mana nak beli, paano umorder, saan bibili, どうやって買う, どこで買える, 購入方法,
    注文方法, 어떻게 주문, 구매 방법, 어디서 구매, 주문 링크, cómo comprar, cómo hago el pedido, dónde comprar,
    enlace de compra, como comprar, como faço o pedido, onde comprar, link de compra,
    comment commander, comment acheter, où acheter, lien d achat, wie bestellen,
    wie kann ich bestellen, wo kaufen, kauflink, كيف أطلب, كيف اشتري, أين أشتري,
    رابط الشراء, कैसे खरीदें, ऑर्डर कैसे करें, कहां खरीदें, खरीदने का लिंक, как заказать,
    как купить, где купить, ссылка на товар, ဘယ်လိုမှာရမလဲ, ဘယ်မှာဝယ်ရမလဲ, ទិញយ៉ាងម៉េច,
    ទិញនៅឯណា, ຊື້ແນວໃດ, ຊື້ຢູ່ໃສ`,
  ),
  category(
    'shipping',
    '发货与配送',
    `什么时候发货, 几天发货, 多久发货, 多久能到, 发什么快递, 包邮吗, shipping, delivery, when will it ship,
    how long to arrive, free shipping, shipping cost, how much is shipping, delivery fee,
    khi nào giao hàng, bao lâu thì nhận được, miễn phí vận chuyển, ส่งเมื่อไหร่,
    กี่วันถึง, ส่งฟรีไหม, kapan dikirim, berapa lama sampai, gratis ongkir,
    bila dihantar, kailan ipapadala, gaano katagal, いつ発送, いつ届く, 送料, 送料無料, 언제 배송, 언제 도착,
    배송비, 무료 배송, cuándo envían, cuánto tarda en llegar, envío gratis, gastos de envío,
    quando envia, quanto tempo demora, frete grátis, custo do frete, quand sera expédié,
    délai de livraison, livraison gratuite, frais de livraison, wann wird versendet,
    wann kommt es an, kostenloser versand, versandkosten, متى الشحن, متى يصل,
    الشحن مجاني, تكلفة الشحن, कब भेजेंगे, कब पहुंचेगा, मुफ्त डिलीवरी, डिलीवरी चार्ज,
    когда отправят, сколько идет доставка, бесплатная доставка, стоимость доставки`,
  ),
  category(
    'size',
    '规格与尺码',
    `什么尺码, 尺码怎么选, 多大尺寸, 多大规格, 有哪些规格, what size, which size, size guide, dimensions,
    specification, size nào, chọn size, kích thước, ไซซ์อะไร, เลือกไซซ์, ขนาดเท่าไหร่,
    ukuran apa, pilih ukuran, size berapa, anong size, サイズは何, どのサイズ, サイズ表, 寸法, 무슨 사이즈,
    어떤 사이즈, 사이즈표, 치수, qué talla, guía de tallas, medidas, qual tamanho, guia de tamanhos,
    quelle taille, guide des tailles, welche größe, welche groesse, größentabelle,
    ما المقاس, دليل المقاسات, الأبعاد, कौन सा साइज़, साइज़ चार्ट, какой размер,
    таблица размеров`,
  ),
  category('material', '材质', `什么材质, 是什么材质, 材质是什么, 什么面料, what material, made of, what fabric`),
  category(
    'function',
    '功能',
    `什么功能, 有哪些功能, 能做什么, 功能是什么, what does it do, what functions, what features`,
  ),
  category(
    'use',
    '用途',
    `什么用途, 适合什么用途, 用来做什么, 怎么用, what is it used for, how to use, what is the use`,
  ),
  category(
    'packaging',
    '包装',
    `怎么包装, 什么包装, 包装里有什么, 包装清单, how is it packaged, what is in the box, package includes`,
  ),
  category(
    'stock',
    '库存',
    `有货吗, 还有货吗, 现货吗, 什么时候补货, in stock, available now, still available, restock,
    còn hàng không, có sẵn không, มีของไหม, มีสต็อกไหม, masih ada, stok tersedia,
    ready stock, may stock pa, 在庫ありますか, まだありますか, 再入荷, 재고 있나요, 아직 있나요, 재입고,
    hay existencias, está disponible, cuándo reponen, tem estoque, está disponível,
    quando repõe, en stock, encore disponible, réapprovisionnement, auf lager,
    noch verfügbar, wieder verfügbar, هل هو متوفر, متوفر الآن, متى يتوفر, स्टॉक में है,
    उपलब्ध है, फिर कब आएगा, есть в наличии, еще есть, когда появится`,
  ),
  category(
    'price',
    '价格',
    `多少钱, 什么价格, 价格多少, 到手价, 优惠价, how much, what price, price please, current price,
    bao nhiêu tiền, giá bao nhiêu, ราคาเท่าไหร่, กี่บาท, berapa harganya, harga berapa,
    magkano, いくら, 値段, 価格, 얼마예요, 가격, cuánto cuesta, qué precio, precio, quanto custa,
    qual o preço, preço, combien ça coûte, quel prix, prix, wie viel kostet,
    wieviel kostet, preis, كم السعر, بكم, ما السعر, कितने का है, कीमत क्या है,
    कितनी कीमत, сколько стоит, какая цена, цена, ဘယ်လောက်လဲ, តម្លៃប៉ុន្មាន, ລາຄາເທົ່າໃດ`,
  ),
  category(
    'origin',
    '产地',
    `哪里产的, 什么产地, 产自哪里, 哪个国家, where is it from, where made, country of origin, made in,
    sản xuất ở đâu, xuất xứ ở đâu, ผลิตที่ไหน, มาจากประเทศอะไร, dibuat dimana,
    asal dari mana, saan gawa, どこ産, どこで作られ, 原産国, 어디서 만들, 원산지, 어느 나라 제품, dónde se fabrica,
    hecho en, país de origen, onde é feito, fabricado em, país de origem, fabriqué où,
    fabriqué en, pays d origine, wo hergestellt, hergestellt in, herkunftsland, أين صنع,
    بلد المنشأ, صنع في, कहां बना है, किस देश का है, मेड इन, где произведено,
    страна производства, сделано в`,
  ),
];
